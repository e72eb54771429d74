/*
 * The tests cover stores, which keep files under keys, and the ResponseCache, which keeps answers
 * of layers. Stored files are followed from commit to download, and keys that could leave the
 * folder are refused. Cached answers are looked up by request, moment and service; the service is
 * that of the current RequestScope, so the tests that put and get answers open a scope first. The
 * last two tests need no host: they check how requests become keys, what may be cached, and when a
 * client's copy is still good.
 */
#include "host/stores.h"

#include "com/stream.h"
#include "host/environment.h"
#include "host/probe.h"
#include "host/state/databases.h"

namespace kelvo::test {
namespace {

using StoresTest = ProbeHost;

ComPtr<IJSONObject> Json(std::string_view text) { return HttpResult{.body = String(text)}.Json(); }

TEST_F(StoresTest, WhatIsCommittedToTheOutputStoreIsAtItsAddress) {
  HttpClient client = Open();
  handler = [](RestCall& call) {
    ComPtr<IStore> store;
    ComPtr<IStream> stream;
    bool exists = true;
    Must(query<IServiceStores>(MapOf(call))->GetOutputStore(store.Out()));
    Must(store->Open("folder/a.txt", true, stream.Out()));
    Must(WriteBytes(stream, "stored"));
    Must(store->Exists("folder/a.txt", &exists));
    // Until Commit the file must not be visible under its key, though its bytes are written.
    EXPECT_FALSE(exists);
    Must(stream->Commit());
    AnswerBytes(call.response, store->Address() + "folder/a.txt");
  };
  // The inner request returns the address of the file as its body; the outer one fetches it with a
  // client that has no base address.
  EXPECT_EQ(HttpClient().Get(client.Get("/rest/services/town/Probe").body).body, "stored");
}

TEST_F(StoresTest, KeysStayInTheirFolder) {
  const auto store = MakeFolderStore(folder.Path() / "store", "");
  // Besides climbing and absolute keys, empty segments, backslashes and control characters are
  // refused, for writing and removing alike.
  for (const char* key : {"", "/", ".", "..", "../a", "a/../b", "/a", "a//b", "a\\..\\b", "a\nb"}) {
    EXPECT_EQ(store->PutFile(Town().map, key), E_INVALIDARG) << key;
    EXPECT_EQ(store->Remove(key), E_INVALIDARG) << key;
  }
  for (const char* key : {"a/1", "ab/1"}) EXPECT_OK(store->PutFile(Town().map, key));
  // Removes what lies under "a/" but must leave "ab/1", which merely begins with the same letter.
  EXPECT_OK(store->Remove("a/"));
  ComPtr<IStream> stream;
  EXPECT_TRUE(Failed(store->Open("a/1", false, stream.Out())));
  EXPECT_OK(store->Open("ab/1", false, stream.Out()));
}

TEST_F(StoresTest, TheCacheGivesOnlyFreshAnswersOfLayersWithAPolicy) {
  const RequestScope scope(nullptr, &configuration, &Town());
  // The length is given because the text contains a zero byte, at which it would otherwise end.
  const CachedAnswer stored{String("a\0b", 3), "application/x-protobuf", "tag"};
  const auto key = [](int32_t layer) { return CacheKey{"town", "Probe", layer, "request"}; };
  // Layer 0 has a lifetime, layer 1 one of zero, and layer 2 no policy. Put takes answers for the
  // first two, but that of layer 1 is never fresh enough for Get.
  ResponseCache::SetLayerPolicies("town", {{0, 600}, {1, 0}});
  EXPECT_TRUE(ResponseCache::Put(key(0), 1000, stored));
  EXPECT_TRUE(ResponseCache::Put(key(1), 1000, stored));
  EXPECT_FALSE(ResponseCache::Put(key(2), 1000, stored));

  const CachedAnswer found = ResponseCache::Get(key(0), 1000).value();
  EXPECT_EQ(found.bytes + found.contentType + found.tag, stored.bytes + stored.contentType + stored.tag);
  // The moment must be equal: a newer one misses, and so does an older.
  for (const Moment other : {999, 1001}) EXPECT_FALSE(ResponseCache::Get(key(0), other));
  EXPECT_FALSE(ResponseCache::Get(key(1), 1000));
  // The same service name is not enough: another map or another start must not see the stored
  // answer.
  ServiceDefinition namesake = Town(), restarted = Town();
  namesake.map = "/elsewhere/town.gpkg";
  restarted.startedAt = 1;
  for (const ServiceDefinition& other : {namesake, restarted}) {
    const RequestScope scopeOfOther(nullptr, &configuration, &other);
    EXPECT_FALSE(ResponseCache::Get(key(0), 1000));
  }
  ResponseCache::Forget("town");
  // The policy is set anew so that the miss below can only come from the forgotten answer, not
  // from a missing policy.
  ResponseCache::SetLayerPolicies("town", {{0, 600}});
  EXPECT_FALSE(ResponseCache::Get(key(0), 1000));
}

TEST_F(StoresTest, TheCacheForgetsItsOlderHalfWhenItIsFull) {
  const RequestScope scope(nullptr, &configuration, &Town());
  ResponseCache::SetLayerPolicies("town", {{0, 600}});
  const CachedAnswer large{String(30'000'000, 'a')};
  const auto key = [](int i) { return CacheKey{"town", "Probe", 0, std::to_string(i)}; };
  // Twelve answers of 30 MB make 360 MB, more than the file may hold at the end. The oldest must
  // be gone and the newest still there.
  for (int i = 0; i < 12; ++i) EXPECT_TRUE(ResponseCache::Put(key(i), 1000, large));
  EXPECT_FALSE(ResponseCache::Get(key(0), 1000));
  EXPECT_TRUE(ResponseCache::Get(key(11), 1000));
  EXPECT_LT(std::filesystem::file_size(CacheDatabaseFile(configuration)), 300'000'000);
}

TEST(ResponseCache, KeysIgnoreOrderAndCredentialsAndPersonalAnswersAreNotKept) {
  using namespace ResponseCache;
  // The order of an object's members does not change the key and the token is left out, but the
  // order within a list and the format count.
  const String key = MakeRequestKey(Json(R"({"a":1,"g":{"x":1,"y":[1,2]}})"), "json");
  EXPECT_EQ(MakeRequestKey(Json(R"({"g":{"y":[1,2],"x":1},"token":"t","a":1})"), "json"), key);
  EXPECT_NE(MakeRequestKey(Json(R"({"a":1,"g":{"x":1,"y":[2,1]}})"), "json"), key);
  EXPECT_NE(MakeRequestKey(Json(R"({"a":1,"g":{"x":1,"y":[1,2]}})"), "pbf"), key);

  // An empty gdbVersion counts as none. The current user makes an answer personal, in whatever
  // case it is written and whether it stands in the input or in the second argument.
  EXPECT_TRUE(IsCacheable(Json(R"({"where":"a=1","gdbVersion":""})"), "b = 2", false, false));
  EXPECT_FALSE(IsCacheable(Json("{}"), "owner = Current_User", false, false));
  EXPECT_FALSE(IsCacheable(Json("{}"), "", false, true));
  for (const char* input :
       {R"({"gdbVersion":"ann.work"})", R"({"historicMoment":5})", R"({"where":"a=CURRENT_USER"})"}) {
    EXPECT_FALSE(IsCacheable(Json(input), "", false, false)) << input;
  }
}

TEST(ResponseCache, AnEditInTheSecondOfLastModifiedIsNeverMissed) {
  using namespace ResponseCache;
  const Moment edited = 1'600'000'000'250;
  const auto properties = MakeJSONObject();
  // An edit of five seconds ago is too recent for a header, so no property is added.
  AddLastModified(NowMoment() - 5000, properties);
  EXPECT_EQ(properties->Count(), 0);
  AddLastModified(edited, properties);
  const String since = Member<String>(properties, "Last-Modified").value_or("");
  // The header has whole seconds, so 12:26:40.250 is rounded up to :41.
  EXPECT_EQ(since, "Sun, 13 Sep 2020 12:26:41 GMT");

  // 750 ms later it is 12:26:41.000, the very second in the header, and the data must count as
  // modified. Rounding down would have hidden such edits.
  EXPECT_FALSE(IsNotModified("", since, edited + 750, properties));
  // Where the client sends a tag, the matching date alone does not suffice.
  EXPECT_FALSE(IsNotModified("tag", since, edited, properties));
  EXPECT_FALSE(IsNotModified("", "yesterday", edited, properties));
  EXPECT_TRUE(IsNotModified("", since, edited, properties));
  EXPECT_EQ(RestResponse{properties}.Status(), 304);
}

}  // namespace
}  // namespace kelvo::test
