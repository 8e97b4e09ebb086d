/*
 * Takes a query through its steps: Issue begins and ends it, and GetData gives a result only after
 * an end.
 */
#include "device/query.h"

#include <algorithm>
#include <cstring>

namespace device {

HRESULT Query::Issue(DWORD flags) {
    if (flags == D3DISSUE_BEGIN && type_ == D3DQUERYTYPE_OCCLUSION) {
        if (step_ == Step::begun) query_->end();
        query_->begin();
        step_ = Step::begun;
        return D3D_OK;
    }
    // An event query may be ended straight from idle, while an occlusion query must have begun
    // first.
    if (flags != D3DISSUE_END || (type_ == D3DQUERYTYPE_OCCLUSION && step_ != Step::begun)) return D3DERR_INVALIDCALL;
    query_->end();
    step_ = Step::ended;
    return D3D_OK;
}

HRESULT Query::GetData(void* data, DWORD size, DWORD flags) {
    if (step_ != Step::ended) return D3DERR_INVALIDCALL;
    DWORD result = 0;
    if (!query_->ready(flags & D3DGETDATA_FLUSH, result)) return S_FALSE;
    if (data) std::memcpy(data, &result, std::min<size_t>(size, sizeof(result)));
    return S_OK;
}

}  // namespace device
