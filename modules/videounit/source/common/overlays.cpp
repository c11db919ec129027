#include "videounit/source/common/overlays.h"

#include <cstring>

namespace orv {

u32 Overlays::Configure(VidOverlayPart& part, const VidOverlayPicture& picture, VideoManager* manager) {
    settings_ = {picture,    part.l32LogoOn == 1, part.l32BannerOn == 1, part.l32BannerLogoOn == 1,
                 part.tLogo, part.tBanner};
    if (const u32 error = ConfigureSimple(settings_, manager)) return error;
    if (!settings_.bannerLogoOn) return 0;
    part.tBannerLogo.tPicture = picture;
    return bannerLogo_.Configure(&part.tBannerLogo, manager);
}

u32 Overlays::ConfigureSimple(const OverlaySettings& settings, VideoManager* manager) {
    if (settings.logoOn) {
        const ImgLogoParam logo = {settings.logo, settings.picture};
        if (const u32 error = logo_.Configure(&logo, manager)) return error;
    }
    if (settings.bannerOn) {
        const ImgBannerParam banner = {settings.banner, settings.picture};
        if (const u32 error = banner_.Configure(&banner, manager)) return error;
    }
    return 0;
}

void Overlays::Restore(const OverlaySettings& settings, VideoManager* manager) {
    const VidOverlayPicture refused = settings_.picture;
    settings_ = settings;
    ConfigureSimple(settings_, manager);
    // Moving logos can't return to their places: set up for another size, they stay away until the next change.
    if (std::memcmp(&refused, &settings.picture, sizeof(refused)) != 0) settings_.bannerLogoOn = false;
}

u32 Overlays::Draw(const ImgPicture& picture) const {
    u32 error = 0;
    if (settings_.bannerOn) error = ImgBannerProcessPrivate(banner_.Get(), &picture);
    if (!error && settings_.logoOn) error = ImgLogoProcessPrivate(logo_.Get(), &picture);
    if (!error && settings_.bannerLogoOn) error = ImgBannerLogoProcessPrivate(bannerLogo_.Get(), &picture);
    return error;
}

u32 Overlays::GetStatus(VidOverlayPart& part) const {
    part.l32LogoOn = settings_.logoOn;
    if (logo_.Get()) {
        ImgLogoParam logo = {};
        if (const u32 error = ImgLogoGetStatus(logo_.Get(), &logo)) return error;
        part.tLogo = logo.tLogo;
    }
    part.l32BannerOn = settings_.bannerOn;
    if (banner_.Get()) {
        ImgBannerParam banner = {};
        if (const u32 error = ImgBannerGetStatus(banner_.Get(), &banner)) return error;
        part.tBanner = banner.tBanner;
    }
    part.l32BannerLogoOn = settings_.bannerLogoOn;
    return bannerLogo_.Get() ? ImgBannerLogoGetStatus(bannerLogo_.Get(), &part.tBannerLogo) : 0;
}

void Overlays::Close() {
    logo_.Close();
    banner_.Close();
    bannerLogo_.Close();
}

}  // namespace orv
