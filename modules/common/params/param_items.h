// Finds extension items behind the extension pointer of a parameter or output record.
#pragma once

#include "common/base/types.h"
#include "orvcodec/orvcodec.h"

namespace orv {

// The last item of the type, or null. The pointer is null, a single item, or a VidParamList.
template <class Item>
Item* FindParamItem(void* extension, u32 type) {
    auto* first = static_cast<VidParamItem*>(extension);
    if (!first) return nullptr;
    VidParamItem* found = nullptr;
    if (first->u32Type == VID_PARAM_LIST_MAGIC) {
        const auto* list = static_cast<const VidParamList*>(extension);
        for (s32 i = 0; i < list->l32Count; ++i)
            if (list->ptItems[i] && list->ptItems[i]->u32Type == type) found = list->ptItems[i];
    } else if (first->u32Type == type) {
        found = first;
    }
    return reinterpret_cast<Item*>(found);
}

// The same behind a pointer to constants.
template <class Item>
const Item* FindParamItem(const void* extension, u32 type) {
    return FindParamItem<Item>(const_cast<void*>(extension), type);
}

}  // namespace orv
