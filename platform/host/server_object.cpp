/*
 * Answers REST and SOAP for a server object. REST requests go to the dispatcher with its routes; a
 * SOAP text is decoded, given to the virtual HandleMessage and encoded again. Both ways fill in
 * the default capabilities first.
 */
#include "host/server_object.h"

#include "com/error_info.h"
#include "xml/message.h"

namespace kelvo {

ServerObjectBase::ServerObjectBase(std::string_view className, std::string_view defaultCapabilities,
                                   RestDispatcher dispatcher)
    : m_className(className), m_defaultCapabilities(defaultCapabilities), m_dispatcher(std::move(dispatcher)) {}

HRESULT ServerObjectBase::HandleRESTRequest(const RestRequest& request, RestResponse* response) noexcept {
  RestRequest completed = request;
  // Tests the pointer, not the length: an empty text has one and is kept.
  if (!completed.capabilities.data()) completed.capabilities = m_defaultCapabilities;
  return m_dispatcher.Dispatch(completed, response);
}

HRESULT ServerObjectBase::GetSchema(String* schema) noexcept {
  return GuardedOut(schema, [&] { return m_dispatcher.Schema(); });
}

HRESULT ServerObjectBase::HandleStringRequest(std::string_view capabilities, std::string_view request,
                                              String* response) noexcept {
  return GuardedOut(response, [&] {
    // Otherwise the fault could carry the error text of earlier work on this thread.
    ClearErrorInfo();
    String text;
    // The inner guard keeps the failure as a result, from which the fault is then made.
    const HRESULT result = Guarded([&] {
      SoapMessage question;
      ThrowIfFailed(ReadSoap(request, &question));
      SoapMessage answer(question.name + "Response", question.xmlNamespace);
      ThrowIfFailed(HandleMessage(capabilities.data() ? capabilities : m_defaultCapabilities, question, &answer));
      return WriteSoap(answer, &text);
    });
    return Failed(result) ? SoapFault(result, TakeErrorInfo()) : text;
  });
}

HRESULT ServerObjectBase::InitLogging(IUnknown*) noexcept { return S_OK; }

HRESULT ServerObjectBase::HandleMessage(std::string_view, const SoapMessage& request, SoapMessage*) {
  return Refuse(E_NOTIMPL, Format("%s has no operation %s.", m_className, request.name));
}

}  // namespace kelvo
