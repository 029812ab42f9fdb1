import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { AppRuntime } from "../app-runtime.ts";
import { type FakeStores, testRuntime } from "../testing.ts";
import { BlobCache } from "./blob-cache.ts";
import type { PendingFile } from "./thread-files.ts";

/** Reads its keys as addresses, as a browser does. */
function memoryCache() {
  const entries = new Map<string, Response>();
  // The fragment is cut off, so `a#1.png` and `a#2.png` would fall together as one entry if the
  // "#" reached the address unescaped.
  const address = (key: string | Request) =>
    typeof key === "string"
      ? (new URL(key, "https://page.test").href.split("#")[0] ?? "")
      : key.url;
  return {
    put: async (key: string, response: Response) => entries.set(address(key), response),
    // A body can be read once; the clone leaves the stored response unread for the next match.
    match: async (key: string) => entries.get(address(key))?.clone(),
    matchAll: async () => [...entries.values()],
    delete: async (key: string | Request) => entries.delete(address(key)),
    keys: async () => [...entries.keys()].map((url) => new Request(url)),
  };
}

beforeEach(() => {
  const opened = new Map<string, ReturnType<typeof memoryCache>>();
  vi.stubGlobal("caches", {
    async open(name: string) {
      // The same name has to give the same cache, or a second page would find nothing of the
      // first.
      const cache = opened.get(name) ?? memoryCache();
      opened.set(name, cache);
      return cache;
    },
  });
});
afterEach(() => vi.unstubAllGlobals());

type Answer = (path: string, init?: RequestInit) => Promise<Response>;
/**
 * The path is the one query value and comes encoded, an "=" in it too, so the split is sound:
 * `…/content?path=a%231.png` answers "a#1.png".
 */
const answerWithPath: Answer = async (path) =>
  new Response(decodeURIComponent(path.split("=")[1] ?? ""));

function openPage(answer = answerWithPath) {
  const request = vi.fn(answer);
  return {
    request,
    files: testRuntime({ api: { fetch: request, baseUrl: "https://api.test" } }).files,
  };
}

const textAt = async (url: string | null) => (await fetch(url as string)).text();
const attachment = (name: string, more: Partial<PendingFile> = {}): PendingFile => ({
  id: name,
  name,
  mimeType: "text/plain",
  fileType: "text",
  file: new Blob([`text of ${name}`]),
  ...more,
});

test("downloads a file once, for all who ask and for the next page", async () => {
  const { files, request } = openPage();
  // Both calls start before either has ended, so the second has to join the download of the first.
  const [first, second] = await Promise.all([1, 2].map(() => files.resolveFileUrl("s", "a#1.png")));
  expect(second).toBe(first);
  expect(files.getCachedFileUrl("s", "a#1.png")).toBe(first);
  expect(request).toHaveBeenCalledOnce();

  const next = openPage();
  expect(await textAt(await next.files.resolveFileUrl("s", "a#1.png"))).toBe("a#1.png");
  expect(next.request).not.toHaveBeenCalled();
  expect(await textAt(await next.files.resolveFileUrl("s", "a#2.png"))).toBe("a#2.png");
});

test("answers null for a failure and asks again later, also without a cache", async () => {
  vi.stubGlobal("caches", undefined);
  const { files, request } = openPage();
  // The 404 gives null inside the download, the rejection is caught further out. Neither may leave
  // an entry behind, or the third call would not reach the default answer.
  request
    .mockResolvedValueOnce(new Response("", { status: 404 }))
    .mockRejectedValueOnce(new Error());
  expect(await files.resolveFileUrl("s", "a")).toBeNull();
  expect(await files.resolveFileUrl("s", "a")).toBeNull();
  expect(await textAt(await files.resolveFileUrl("s", "a"))).toBe("a");
});

test("drops the oldest downloads beyond 500, and never a file that is still to be sent", async () => {
  const { files } = openPage();
  await files.keepLocalFile("m/1", files.getLocalFileUrl(attachment("a")));
  await files.keepLocalFile("m/2", files.getLocalFileUrl(attachment("b")));
  // Files 0 to 502 are 503 downloads; a limit of 500 drops 0, 1 and 2. So "3" is still stored, and
  // "2" costs a request.
  for (let number = 0; number < 503; number++) await files.resolveFileUrl("s", `${number}`);

  const next = openPage();
  await next.files.resolveFileUrl("s", "3");
  expect(next.request).not.toHaveBeenCalled();
  await next.files.resolveFileUrl("s", "2");
  expect(next.request).toHaveBeenCalledOnce();

  await next.files.cleanupOrphans(["m/1"]);
  expect(await next.files.listLocalFileIds()).toEqual(["m/1"]);
  expect(await textAt(await next.files.loadLocalFile("m/1"))).toBe("text of a");
});

test("keeps the newest copies as far as they fit", async () => {
  const cache = new BlobCache("test", "/test/");
  for (const [key, size] of Object.entries({ a: 1, b: 5, c: 3, d: 2 })) {
    await cache.write(key, new Blob(["x".repeat(size)]));
  }
  // From the newest back, d and c take 2 + 3 = 5 bytes, which just fits. With b it would be 10, so
  // bytes set the limit here, not the four entries.
  await cache.trim(4, 5);
  expect(await cache.keys()).toEqual(["c", "d"]);
});

test("keeps each account's unsent files from the clean-up of another", async () => {
  const session = { user: { id: "anna" } };
  const { files } = testRuntime({ session } as FakeStores);
  // Not awaited on purpose: the user changes while the file is being read, and it must still land
  // with the one who was there at the call.
  const keeping = files.keepLocalFile("m/1", files.getLocalFileUrl(attachment("a")));
  session.user = { id: "ben" };
  await keeping;
  await files.cleanupOrphans([]);
  session.user = { id: "anna" };
  expect(await textAt(await files.loadLocalFile("m/1"))).toBe("text of a");
});

test("uploads what is not uploaded yet, and notes why a file failed", async () => {
  const { files, request } = openPage(async (_path, init) => {
    const form = init?.body as FormData;
    const file = form.get("file") as File;
    if (file.name === "large") return Response.json({ error: "Too large" }, { status: 413 });
    if (file.name === "odd") return new Response("<html>", { status: 502 });
    return Response.json({ path: `${form.get("threadId")}/${await file.text()}` });
  });
  files.registerResult("old", { path: "p", fileName: "stored", mimeType: "", containerId: "c" });
  // One block of 1 MiB, repeated 257 times, is just above the limit of 256.
  const film = attachment("film", {
    file: new Blob(Array(257).fill(new Blob([Buffer.alloc(2 ** 20)]))),
  });
  const picked = [film, ...["old", "large", "odd", "new"].map((name) => attachment(name))];

  const uploading = files.uploadFiles(
    [attachment("bad", { status: "error" }), ...picked],
    "s",
    "t",
  );
  // Holds without waiting, as the film is marked as uploading before the first await.
  expect(files.hasActiveUploads).toBe(true);
  expect(await uploading).toMatchObject([
    { path: "p", fileName: "stored", mimeType: "text/plain" },
    { path: "t/text of new", fileName: "new" },
  ]);
  // For "large", "odd" and "new". "bad" is skipped, "film" is refused before sending, and "old"
  // has its result already.
  expect(request).toHaveBeenCalledTimes(3);
  const errorMessage = "A message takes files of up to 256 MB.";
  expect(files.getUpload("film")).toEqual({ status: "error", errorMessage });
  expect(files.getUpload("large")).toEqual({ status: "error", errorMessage: "Too large" });
  expect(files.getUpload("odd")).toEqual({ status: "error", errorMessage: "Upload failed (502)" });
  expect(files.hasActiveUploads).toBe(false);
});

test.each([
  ["its user has left", ({ session }: AppRuntime) => Object.assign(session, { user: null })],
  ["it was taken out", ({ files }: AppRuntime) => files.clearUpload("a")],
])("a file that waits for the service stays here once %s", async (_when, change) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const request = vi.fn(answerWithPath).mockRejectedValue(new TypeError("Failed to fetch"));
  const session = { user: { id: "anna" } };
  const runtime = testRuntime({ api: { fetch: request }, session } as FakeStores);
  const upload = runtime.files.startUpload("a", new Blob(["a"]), "a", "text/plain", "s");
  // Caught at once, so that the rejection is not unhandled while the timers advance.
  const end = upload.catch((error) => error);
  // The first request goes out at once and the second after 5 seconds; a third would follow at 10.
  // The change thus falls into the second wait, whose end rethrows the network error instead of
  // sending again.
  await vi.advanceTimersByTimeAsync(6_000);
  expect(request).toHaveBeenCalledTimes(2);
  change(runtime);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(request).toHaveBeenCalledTimes(2);
  expect(await end).toBeInstanceOf(TypeError);
});

test("previews a local picture as it is, and an uploaded one from the service", () => {
  const { files } = openPage();
  const preview = (previewUrl: string) =>
    files.getPendingFilePreview("s", attachment("a", { fileType: "image", previewUrl })).previewUri;
  files.registerResult("a", { path: "x/a b", fileName: "", mimeType: "", containerId: "c" });
  expect(preview("blob:1")).toBe("blob:1");
  expect(preview("x/a b")).toBe("https://api.test/spaces/s/thread-files/content?path=x%2Fa%20b");
  expect(files.getThreadFilePreview("s", { path: "x/a b", fileType: "pdf" }).previewUri).toBeNull();
  // From here on the URL in memory goes before the address of the service.
  files.preCacheBlobUrl("s", "x/a b", "blob:2");
  expect(preview("x/a b")).toBe("blob:2");
});
