/*
 * Uses the entry points of the library the way a COM client does: ask for a class factory, create
 * objects, lock, register and ask whether the library may be unloaded. FactoryOf and Create do the
 * first two steps for the tests. DllCanUnloadNow often comes last, since it answers S_OK just when
 * no object and no lock is left, so a leaked reference shows up there. The final test looks at the
 * error information that a failing class leaves behind.
 */
#include "module/entry_points.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <fstream>

#include "faces/value_faces.h"
#include "support/geodatabase.h"

namespace orvane {
namespace {

using testing::HasSubstr;

constexpr Guid kEditResultClass = ValueTraits<EditResult>::kClass.id;

ComPtr<IClassFactory> FactoryOf(const Guid& classId) {
  void* factory = nullptr;
  EXPECT_EQ(DllGetClassObject(classId, IidOf<IClassFactory>(), &factory), S_OK);
  // The entry point has already counted a reference for the caller. Adopt takes that one over;
  // counting another would leave the factory unreleased.
  return ComPtr<IClassFactory>::Adopt(static_cast<IClassFactory*>(factory));
}

HRESULT Create(const Guid& classId, IUnknown* outer, const Guid& iid, ComPtr<IUnknown>* object) {
  // The pointer is stored as IUnknown whatever interface was asked for, which works because each
  // COM interface begins with the methods of IUnknown.
  return FactoryOf(classId)->CreateInstance(outer, iid, reinterpret_cast<void**>(object->Out()));
}

TEST(EntryPoints, EveryClassIsCreatedAndTellsWhoItIs) {
  ASSERT_FALSE(ServedClasses().empty());
  for (const ClassInfo& served : ServedClasses()) {
    SCOPED_TRACE(served.name);
    ComPtr<IUnknown> object;
    ASSERT_EQ(Create(served.id, nullptr, IidOf<IUnknown>(), &object), S_OK);
    Guid classId;
    String progId;
    EXPECT_EQ(query<IClassID>(object)->GetCLSID(&classId), S_OK);
    EXPECT_EQ(query<IClassID>(object)->GetProgID(&progId), S_OK);
    EXPECT_EQ(classId, served.id);
    EXPECT_EQ(progId, String("kelvoCarto.") + served.name);
    if (served.persistable) {
      EXPECT_TRUE(query<IPersistStream>(object) && query<IXMLSerialize>(object));
    }
  }
  // The objects of the loop are gone by now, so S_FALSE here would mean that some class keeps a
  // reference to itself.
  EXPECT_EQ(DllCanUnloadNow(), S_OK);
}

TEST(EntryPoints, RefusesForeignClassesAndInterfaces) {
  // A starting value that is not null tells the two refusals apart. For a class of another library
  // the pointer is left as it was; for a served class with the wrong interface it is set to null.
  int untouched = 0;
  void* found = &untouched;
  EXPECT_EQ(DllGetClassObject(kPropertySetClass, IidOf<IClassFactory>(), &found), CLASS_E_CLASSNOTAVAILABLE);
  EXPECT_EQ(found, &untouched);
  EXPECT_EQ(DllGetClassObject(kEditResultClass, IidOf<IClone>(), &found), E_NOINTERFACE);
  EXPECT_EQ(found, nullptr);

  ComPtr<IUnknown> object;
  EXPECT_EQ(Create(kEditResultClass, nullptr, IidOf<IStream>(), &object), E_NOINTERFACE);
  // The object was refused after its class had been found, and nothing of the attempt may remain.
  EXPECT_EQ(DllCanUnloadNow(), S_OK);
}

TEST(EntryPoints, ObjectsAndLocksKeepTheLibraryLoaded) {
  const ComPtr<IClassFactory> factory = FactoryOf(kEditResultClass);
  // Holding the factory alone does not keep the library loaded. A client that wants to keep the
  // factory has to call LockServer, and must undo it with a second call.
  EXPECT_EQ(DllCanUnloadNow(), S_OK);
  test::Must(factory->LockServer(true));
  EXPECT_EQ(DllCanUnloadNow(), S_FALSE);
  test::Must(factory->LockServer(false));

  ComPtr<IUnknown> object;
  ASSERT_EQ(CreateObject(kEditResultClass, object.Out()), S_OK);
  EXPECT_EQ(DllCanUnloadNow(), S_FALSE);
  object.Reset();
  EXPECT_EQ(DllCanUnloadNow(), S_OK);
}

TEST(EntryPoints, AnAggregatedObjectIsPartOfTheOuterOne) {
  ComPtr<IPropertySet> outer;
  ASSERT_EQ(CreatePropertySet(outer.Out()), S_OK);
  ComPtr<IUnknown> inner;
  // An aggregated object must first be asked for IUnknown, because the outer object needs the
  // inner one's own IUnknown to control it. Any other interface is refused, with a code that
  // differs between these two classes.
  EXPECT_EQ(Create(kEditResultClass, outer, IidOf<IClone>(), &inner), CLASS_E_NOAGGREGATION);
  EXPECT_EQ(Create(kDataObjectClass.id, outer, IidOf<IClone>(), &inner), E_INVALIDARG);
  ASSERT_EQ(Create(kEditResultClass, outer, IidOf<IUnknown>(), &inner), S_OK);
  EXPECT_EQ(query<IUnknown>(inner), inner);
  {
    // This pointer is counted on the outer object and does not keep the inner one alive. The block
    // ends its life before inner is reset, as it would otherwise point into a destroyed object.
    const auto result = query<IValueObject<EditResult>>(inner);
    ASSERT_TRUE(result);
    EXPECT_TRUE(SameObject(result, outer));
    // The three references are outer itself, result and this call. The Release that follows gives
    // the last one back.
    EXPECT_EQ(outer->AddRef(), 3u);
    outer->Release();
  }
  EXPECT_EQ(DllCanUnloadNow(), S_FALSE);
  inner.Reset();
  EXPECT_EQ(DllCanUnloadNow(), S_OK);
}

TEST(EntryPoints, RegistrationTouchesOnlyItsOwnLines) {
  String folder = testing::TempDir() + "classesXXXXXX";
  // mkdtemp writes the final name over the six X characters, so it needs the string's own buffer.
  ASSERT_TRUE(mkdtemp(folder.data()));
  setenv("KELVO_DATA", folder.c_str(), 1);
  const auto lines = [&] {
    std::ifstream file(folder + "/classes");
    return String(std::istreambuf_iterator<char>(file), {});
  };
  // Another library registers the same class id first. Its line must survive while this library
  // adds and removes its own, so matching by class id alone would not be enough.
  const ClassInfo foreign[] = {{kEditResultClass, "Result", "other.Result"}};
  ASSERT_EQ(RegisterLibrary("/opt/libother.so", foreign), S_OK);
  const String before = lines();

  // The plain pair of functions reports success without changing the file; the pair with the
  // prefix does the writing. Registering a second time leaves the text as it was and adds no
  // duplicate line.
  EXPECT_EQ(DllRegisterServer(), S_OK);
  EXPECT_EQ(lines(), before);
  EXPECT_EQ(kelvoDllRegisterServer(), S_OK);
  const String registered = lines();
  EXPECT_THAT(registered, HasSubstr("{F3FECF1B-7C05-4998-A116-0C2A32D159C4}\tkelvoCarto.EditResult\t/"));
  EXPECT_THAT(registered, HasSubstr("/liborvane.so\n"));
  EXPECT_EQ(kelvoDllRegisterServer(), S_OK);
  EXPECT_EQ(DllUnregisterServer(), S_OK);
  EXPECT_EQ(lines(), registered);
  EXPECT_EQ(kelvoDllUnregisterServer(), S_OK);
  EXPECT_EQ(lines(), before);

  unsetenv("KELVO_DATA");
  std::filesystem::remove_all(folder);
}

TEST(ErrorInformation, NamesTheClassThatFailed) {
  const auto support = query<ISupportErrorInfo>(ToObject(EditResult{}));
  ASSERT_TRUE(support);
  EXPECT_EQ(support->InterfaceSupportsErrorInfo(IidOf<IEditResult>()), S_OK);
  EXPECT_FALSE(query<ISupportErrorInfo>(ToObject(EditResults{})));

  EXPECT_EQ(SetComErrorInfo(kDataObjectTableClass, E_ABORT, "Why.", IidOf<IClone>()), E_ABORT);
  // An empty description does not wipe out the earlier one: text and interface remain from the
  // first call, while the source becomes that of the second class. Both calls return the code they
  // were given, so they can stand in a return statement.
  EXPECT_EQ(SetComErrorInfo(kGraphicOrvaneClass, E_FAIL, ""), E_FAIL);
  const std::optional<ErrorInfo> info = TakeErrorInfo();
  ASSERT_TRUE(info);
  EXPECT_EQ(info->description, "Why.");
  EXPECT_EQ(info->source, "\"kelvoCarto.GraphicFeatureLayer\"");
  EXPECT_EQ(info->helpFile, "\"Carto.hlp\"");
  EXPECT_EQ(info->iid, IidOf<IClone>());
}

}  // namespace
}  // namespace orvane
