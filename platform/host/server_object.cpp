#include "host/server_object.h"

#include "com/error_info.h"
#include "xml/message.h"

namespace kelvo {

ServerObjectBase::ServerObjectBase(std::string_view className, std::string_view defaultCapabilities,
                                   RestDispatcher dispatcher)
    : m_className(className), m_defaultCapabilities(defaultCapabilities), m_dispatcher(std::move(dispatcher)) {}

HRESULT ServerObjectBase::HandleRESTRequest(const RestRequest& request, RestResponse* response) noexcept {
  RestRequest completed = request;
  if (!completed.capabilities.data()) completed.capabilities = m_defaultCapabilities;
  return m_dispatcher.Dispatch(completed, response);
}

HRESULT ServerObjectBase::GetSchema(String* schema) noexcept {
  if (!schema) return E_POINTER;
  return Guarded([&] {
    *schema = m_dispatcher.Schema();
    return S_OK;
  });
}

HRESULT ServerObjectBase::HandleStringRequest(std::string_view capabilities, std::string_view request,
                                              String* response) noexcept {
  if (!response) return E_POINTER;
  ClearErrorInfo();
  const HRESULT result = Guarded([&] {
    SoapMessage question;
    RETURN_IF_FAILED(ReadSoap(request, &question));
    SoapMessage answer(question.name + "Response", question.xmlNamespace);
    RETURN_IF_FAILED(HandleMessage(capabilities.data() ? capabilities : m_defaultCapabilities, question, &answer));
    return WriteSoap(answer, response);
  });
  return Guarded([&] {
    if (Failed(result)) *response = SoapFault(result, TakeErrorInfo());
    return S_OK;
  });
}

HRESULT ServerObjectBase::InitLogging(IUnknown*) noexcept { return S_OK; }

HRESULT ServerObjectBase::HandleMessage(std::string_view, const SoapMessage& request, SoapMessage*) {
  return Refuse(E_NOTIMPL, Format("%s has no operation %s.", m_className, request.name));
}

}  // namespace kelvo
