import { afterAll, beforeAll, expect, test } from "vitest";
import type { TestService } from "../contract.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { startTestService } from "../testing.ts";

let service: TestService;
let anna: TestUser;

beforeAll(async () => {
  service = await startTestService();
  anna = await signIn(service.url, "anna");
});
afterAll(() => service.close());

function ask(route: string, body?: BodyInit, { token, spaceId } = anna) {
  return fetch(`${service.url}/spaces/${spaceId}/thread-files/${route}`, {
    method: body ? "POST" : "GET",
    headers: { Authorization: `Bearer ${token}` },
    body,
  });
}

function upload(name: string, text = "", user = anna) {
  const form = new FormData();
  form.append("file", new File([text], name, { type: "text/html" }));
  return ask("upload", form, user);
}

function download(path: string, user = anna) {
  return ask(`content?path=${encodeURIComponent(path)}`, undefined, user);
}

test("keeps each upload under a path of its own, and never serves it as a page of ours", async () => {
  const first = await (await upload("Bär (1).html", "first")).json();
  const second = await (await upload("Bär (1).html", "")).json();
  expect(first).toEqual({
    fileName: "Bär (1).html",
    mimeType: "text/html",
    path: expect.stringMatching(/^\.tovane\/uploads\/\d{25}-Bär \(1\)\.html$/),
    containerId: anna.spaceId,
  });
  const answer = await download(first.path);
  expect(await answer.text()).toBe("first");
  expect(answer.headers.get("Content-Type")).toBe("text/html");
  expect(answer.headers.get("Content-Security-Policy")).toBe("sandbox");
  const empty = await download(second.path);
  expect([empty.status, await empty.text()]).toEqual([200, ""]);
});

test("takes base64, and lets no name lead out of the uploads", async () => {
  const file = { fileName: "../../a.bin", mimeType: "a\r\nb", base64: "AP8A" };
  const { path } = await (await ask("upload-base64", JSON.stringify(file))).json();
  expect(path).toMatch(/^\.tovane\/uploads\/\d{25}-[^/]+$/);
  const answer = await download(path);
  expect([...new Uint8Array(await answer.arrayBuffer())]).toEqual([0, 255, 0]);
  expect(answer.headers.get("Content-Type")).toBe("application/octet-stream");
});

test("refuses what is no file, other paths and other spaces", async () => {
  const ben = await signIn(service.url, "ben");
  const intruder = { ...ben, spaceId: anna.spaceId };
  const { path } = await (await upload("a.html")).json();
  const answers = await Promise.all([
    ask("upload", new FormData()),
    ask("upload-base64", JSON.stringify({ fileName: "a", base64: "?" })),
    download("service.db"),
    download(path, ben),
    download(path, intruder),
    upload("a.html", "", intruder),
    download(path, { ...anna, token: "false" }),
  ]);
  expect(answers.map(({ status }) => status)).toEqual([400, 400, 404, 404, 404, 404, 401]);
});

test.each([
  ["mock-fail.txt", [500, 500]],
  ["mock-flaky.txt", [500, 200]],
  ["no-mock-fail.txt", [200, 200]],
])("answers two uploads of %s with %j", async (name, expected) => {
  expect([(await upload(name)).status, (await upload(name)).status]).toEqual(expected);
});
