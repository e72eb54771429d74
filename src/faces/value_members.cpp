#include "faces/value_members.h"

namespace orvane {

HRESULT RowCodec::Save(const void* value, IStream* stream, bool clearDirty) const {
  return m_row.streamCodec->Save(MemberIn(value), stream, clearDirty);
}

HRESULT RowCodec::Load(void* value, IStream* stream) const { return m_row.streamCodec->Load(MemberIn(value), stream); }

HRESULT RowCodec::Write(const void* value, const ValueMember& member, IXMLSerializeData* owner) const {
  return m_row.xmlCodec->Write(MemberIn(value), member, owner);
}

HRESULT RowCodec::Read(void* value, const ValueMember& member, IXMLSerializeData* owner, int32_t index) const {
  return m_row.xmlCodec->Read(MemberIn(value), member, owner, index);
}

HRESULT RowCodec::Unshare(void* value) const { return m_row.streamCodec->Unshare(MemberIn(value)); }

bool RowCodec::Equal(const void* a, const void* b) const { return m_row.streamCodec->Equal(MemberIn(a), MemberIn(b)); }

}  // namespace orvane
