/*
 * Uploads files to a running service, whole ones through upload() and half ones through
 * beginUpload(), and checks both the answers and what lies on the disk. Besides the folder of the
 * container, the tests watch the directory for unfinished uploads, which has to be empty again
 * however an upload ends. One service and one folder serve all tests, so files stay from test to
 * test: the first expects nothing but its own folder there, and later ones use other names.
 */
import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { request } from "node:http";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { TestService } from "../contract.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

let service: TestService;
let anna: TestUser;
let containerId: string;
let folder: string;
let unfinished: string;

beforeAll(async () => {
  // The limit is small so that files just at it and just above it are quick to send.
  service = await startTestService({ env: { SERVICE_MAX_UPLOAD_MB: "2" } });
  anna = await signIn(service.url, "anna");
  [{ containerId, folder }] = (await ask(service.url, "GET /dev/drive")).body;
  unfinished = join(dirname(dirname(folder)), "unfinished");
});
afterAll(() => service.close());

async function upload(
  path: string,
  content: BlobPart,
  user = anna,
  place: object = { containerId },
) {
  // The file goes into the form before the fields that say where it belongs, so its content
  // arrives before its place is known. It is called "name" there, but the path decides what it is
  // called on the disk.
  const form = new FormData();
  form.append("file", new File([content], "name"));
  // An empty object leaves the container out, and extra fields such as "keepsOther" can be given
  // the same way.
  for (const [name, value] of Object.entries(place)) form.append(name, value);
  form.append("path", path);
  // The space is Anna's whoever sends, which lets a test try it with the token of somebody else.
  const route = `POST /spaces/${anna.spaceId}/drive/upload`;
  const { status, body } = await ask(service.url, route, form, user.token);
  // Success gives the path and failure the status with its text, so one string is enough to
  // compare.
  return status === 200 ? body.path : `${status} ${body.error}`;
}

test("a file comes into its place with the folders above it, and replaces nothing", async () => {
  // Exactly the limit of 2 MB, 2,097,152 bytes, which is still taken.
  const content = new Uint8Array(2 * 2 ** 20).fill(7);
  expect(await upload("neu/für/ä.bin", content)).toBe("neu/für/ä.bin");
  expect(readFileSync(join(folder, "neu/für/ä.bin")).equals(content)).toBe(true);
  // In turn: a file in the way, a folder in the way, a path that leads through a file, and one
  // that leads out of the container.
  const refused = {
    "neu/für/ä.bin": "409 An item with that name already exists",
    "neu/für": "409 An item with that name already exists",
    "neu/für/ä.bin/b": "404 This folder is no longer there.",
    "../a": '400 "../a" is no path of a file.',
  };
  for (const [path, text] of Object.entries(refused)) expect(await upload(path, "new")).toBe(text);
  const ben = await signIn(service.url, "ben");
  // To somebody who is no member, the space is answered as if it did not exist.
  expect(await upload("bens", "", ben)).toBe("404 There is no such space.");
  // Neither the refused uploads nor the finished one leave anything among the unfinished.
  expect([readdirSync(folder), readdirSync(unfinished)]).toEqual([["neu"], []]);
});

test("a file without a container goes to the storage of the space, and beside one of its name if told", async () => {
  const keepsOther = { keepsOther: "true" };
  const names = ["report.pdf", "report 2.pdf", "report 3.pdf"];
  // The same path is sent three times, with the expected name as content. Comparing contents with
  // names afterwards shows that no earlier file was overwritten.
  for (const name of names) expect(await upload("report.pdf", name, anna, keepsOther)).toBe(name);
  expect(await upload("report.pdf", "new", anna, {})).toMatch(/^409/);
  const contents = names.map((name) => readFileSync(join(folder, name), "utf8"));
  expect(contents).toEqual(names);
});

test("a file keeps its date, and is listed among the newest", async () => {
  const began = Date.now();
  // A time in 1999, in milliseconds, sent as text like any form field.
  const lastModified = "920000000000";
  expect(await upload("photo.jpg", "", anna, { containerId, lastModified })).toBe("photo.jpg");
  expect(statSync(join(folder, "photo.jpg")).mtimeMs).toBe(Number(lastModified));
  // This date lies in the year 2284. The file must not be dated later than now.
  await upload("ahead.jpg", "", anna, { containerId, lastModified: "9920000000000" });
  expect(statSync(join(folder, "ahead.jpg")).mtimeMs).toBeLessThanOrEqual(Date.now());
  const route = `GET /spaces/${anna.spaceId}/fs?containerId=${containerId}`;
  const { entries } = (await ask(service.url, route, null, anna.token)).body;
  const listed = entries.find(({ name }: { name: string }) => name === "photo.jpg");
  // The listing goes by when the file arrived, not by its date of 1999, or an old photo would be
  // far from the newest. A second of leeway is left for the clocks.
  expect(listed.modifiedAt).toBeGreaterThanOrEqual(began - 1000);
});

test("a file that is too large leaves nothing, whether or not its length was told", async () => {
  const text = "413 This file is larger than the service takes.";
  // One byte above the limit; the next is a whole megabyte above it.
  expect(await upload("large", new Uint8Array(2 * 2 ** 20 + 1))).toBe(text);
  expect(await upload("large", new Uint8Array(3 * 2 ** 20))).toBe(text);
  expect([existsSync(join(folder, "large")), readdirSync(unfinished)]).toEqual([false, []]);
});

/** Sends the first half of a file, and nothing more. */
async function beginUpload(headers: Record<string, string> = {}) {
  // The part is opened and its closing boundary never sent. The headers promise 1,048,576 bytes,
  // of which little more than half follow, so the service goes on waiting for the rest.
  const head = '--x\r\nContent-Disposition: form-data; name="file"; filename="a"\r\n\r\n';
  const sending = request(`${service.url}/spaces/${anna.spaceId}/drive/upload`, {
    method: "POST",
    headers: {
      Authorization: `Bearer ${anna.token}`,
      "Content-Type": "multipart/form-data; boundary=x",
      "Content-Length": 2 ** 20,
      ...headers,
    },
  });
  // Destroying the request makes it emit an error, which would end the test run if nobody
  // listened.
  sending.on("error", () => {});
  sending.write(head + "a".repeat(2 ** 19));
  // One entry for each unfinished file, true once more than 262,144 bytes of it are on the disk.
  // So [true] means one upload under way, and an empty list that none is left.
  const received = () =>
    readdirSync(unfinished).map((name) => statSync(join(unfinished, name)).size > 2 ** 18);
  await vi.waitFor(() => expect(received()).toEqual([true]), 5_000);
  return { sending, received };
}

test("an upload goes to the disk as it comes in, and one that is cut off leaves nothing", async () => {
  const log = vi.spyOn(console, "error");
  const { sending, received } = await beginUpload();
  sending.destroy();
  await vi.waitFor(() => expect(received()).toEqual([]), 5_000);
  // A sender who goes away is ordinary, and must not be logged as an error.
  expect(log).not.toHaveBeenCalled();
});

test("an upload that is sent again does not wait for what its dead line still owes", async () => {
  const key = { "Idempotency-Key": "photo" };
  // This request is neither finished nor destroyed, so to the service its line still looks alive.
  const { received } = await beginUpload(key);
  const form = new FormData();
  form.append("file", new File(["whole"], "name"));
  form.append("path", "again.jpg");
  // The same key marks this as the same upload sent again. If the service waited for the first to
  // end, this call would not return.
  const again = await fetch(`${service.url}/spaces/${anna.spaceId}/drive/upload`, {
    method: "POST",
    headers: { Authorization: `Bearer ${anna.token}`, ...key },
    body: form,
  });
  expect(again.status).toBe(200);
  expect(readFileSync(join(folder, "again.jpg"), "utf8")).toBe("whole");
  // Checked without waiting: the half file has to be gone by the time the second upload is
  // answered.
  expect(received()).toEqual([]);
});
