/*
 * Checks which picture addresses a conversation loads by itself, against a runtime that knows a
 * single app and one API address. The helper builds a new ForeignPictures for each call. The last
 * test hands one storage to several of them, so that what one has let in reaches the others by
 * that storage alone.
 */
import { expect, test } from "vitest";
import { SERVICE_APP_DOMAIN } from "../../../../build-settings/public-addresses.ts";
import { memoryStorage, testRuntime } from "../../../testing.ts";
import { ForeignPictures } from "./foreign-pictures.ts";

const appId = "0f0f0f0f-0f0f-4f0f-8f0f-0f0f0f0f0f0f";

/**
 * Without a storage of its own a call gets a fresh one, so no host that is let in leaks from one
 * case into the next.
 */
function picturesOf(threadId: string, apiUrl: string, storage = memoryStorage()) {
  const app = { id: appId, type: "app", app_slug: "ideas" };
  const drive = { data: { activeRawRows: [app] } as never };
  const runtime = testRuntime({ drive }, { apiUrl, storage });
  return new ForeignPictures({ runtime, threadId });
}

// Names below "localhost" pass only at the port of the API: "samples.localhost" at 4000 loads,
// "secret.localhost" at 9999 does not. The last address has no slashes, yet by the URL standard it
// still names the host example.com.
test.each([
  [true, "data:image/png;base64,AA=="],
  [true, "http://127.0.0.1:4000/a.png"],
  [true, "http://samples.localhost:4000/a.png"],
  [true, `http://local--ideas.${SERVICE_APP_DOMAIN}:4000/a.png`],
  [true, `http://tovane-${appId}.${SERVICE_APP_DOMAIN}:4000/a.png`],
  [true, `http://board-${appId}.localhost:4000/a.png`],
  [false, `http://local--other.${SERVICE_APP_DOMAIN}:4000/a.png`],
  [false, "http://127.0.0.1:9999/?d=secret"],
  [false, "http://secret.localhost:9999/a.png"],
  [false, "https://127.0.0.1.example.com:4000/a.png"],
  [false, "http:example.com/a.png"],
])("by itself loads: %s, for %s", (loads, address) => {
  expect(picturesOf("chat", "http://127.0.0.1:4000").mayLoad(address)).toBe(loads);
});

test("a service elsewhere is not this machine, and an app's preview is no service", () => {
  const pictures = picturesOf("chat", "https://api.example.com");
  // Both have an empty port, as the API has here, so a comparison of ports alone would let them
  // in.
  const ports = ["http://localhost/a.png", "https://localhost/a.png"];
  expect(ports.some((address) => pictures.mayLoad(address))).toBe(false);
  expect(pictures.mayLoad("https://api.example.com/a.png")).toBe(true);
});

test("a host that is let in stays so, in its conversation alone", () => {
  const storage = memoryStorage();
  const open = (threadId: string) => picturesOf(threadId, "http://127.0.0.1:4000", storage);
  const pictures = open("chat");
  pictures.letIn("https://a.example/1.png");
  // The second "chat" has an empty map of its own and finds a.example in the storage; "other"
  // reads another key.
  const seen = [pictures, open("chat"), open("other")].map((known) =>
    ["https://a.example/2.png", "https://b.example/1.png"].map((url) => known.mayLoad(url)),
  );
  expect(seen).toEqual([
    [true, false],
    [true, false],
    [false, false],
  ]);
});
