import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { type IncomingMessage, request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import { FILE_HOST_BRIDGE } from "#shared/file-host-bridge/file-host-bridge.ts";
import { openTestDisk, registerDevice } from "../computers/testing.ts";
import type { TestService } from "../contract.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

let service: TestService;
let anna: TestUser;
let containerId: string;
let folder: string;

beforeEach(async () => {
  service = await startTestService();
  anna = await signIn(service.url, "anna");
  [{ containerId, folder }] = (await ask(service.url, "GET /dev/drive")).body;
});
afterEach(() => service.close());

async function hostOf(user = anna, container = containerId, more = "") {
  const route = `GET /spaces/${anna.spaceId}/file-host/token?containerId=${container}${more}`;
  return (await ask(service.url, route, null, user.token)).body;
}

/** Names below `localhost` lead to this machine in browsers only. */
async function read(address: string, headers: Record<string, string> = {}, method = "GET") {
  const { host, port, pathname, search } = new URL(address);
  const options = { host: "127.0.0.1", port, path: pathname + search, method };
  const outgoing = request({ ...options, headers: { ...headers, Host: host } }).end();
  const [answer] = (await once(outgoing, "response")) as [IncomingMessage];
  const content = await buffer(answer);
  return { status: answer.statusCode, headers: answer.headers, content, text: String(content) };
}

test("a member reads a container under an origin of their own, until they leave the space", async () => {
  writeFileSync(join(folder, "a b.css"), "b {}");
  const [first, second] = [await hostOf(), await hostOf()];
  expect(first.origin).toMatch(/^http:\/\/[0-9a-f]{32}\.localhost:\d+$/);
  expect(second.origin).toBe(first.origin);
  expect(second.token).not.toBe(first.token);
  const address = `${first.origin}/a%20b.css`;
  expect(await read(address)).toMatchObject({ status: 200, text: "b {}" });

  const ben = await signIn(service.url, "ben");
  expect(await hostOf(ben)).toMatchObject({ error: "container_not_found" });
  expect(await hostOf(anna, "none")).toMatchObject({ error: "container_not_found" });
  const membership = { email: "ben@test.example", spaceId: anna.spaceId };
  await ask(service.url, "POST /dev/spaces", membership);
  const ofBen = `${(await hostOf(ben)).origin}/a%20b.css`;
  expect([ofBen === address, (await read(ofBen)).status]).toEqual([false, 200]);
  const closed = `${(await hostOf(ben, containerId, "&closed=1")).origin}/a%20b.css`;
  const { status, headers } = await read(closed);
  expect([status, headers["content-security-policy"]]).toEqual([
    200,
    expect.stringMatching(/^default-src 'self'/),
  ]);
  await ask(service.url, "DELETE /dev/spaces", membership);
  const left = [ofBen, closed, address].map(async (place) => (await read(place)).status);
  expect(await Promise.all(left)).toEqual([404, 404, 200]);
});

test("documents in a folder of a device read nothing beside it, though a link leads there", async () => {
  const disk = mkdtempSync(join(tmpdir(), "device-"));
  onTestFinished(() => rmSync(disk, { recursive: true }));
  const { id, machineToken } = await registerDevice(service.url, anna);
  await openTestDisk(service.url, { computerId: id, token: machineToken }, disk);
  const mount = { space_id: anna.spaceId, type: "mount", name: "Site", path: "Site" };
  const mount_path = join(disk, "site");
  service.writeRow("drive_items", "mount", { ...mount, computer_id: id, mount_path });
  mkdirSync(mount_path);
  for (const place of ["site/page.css", "key"]) writeFileSync(join(disk, place), "text");
  symlinkSync("page.css", join(mount_path, "inside"));
  symlinkSync("..", join(mount_path, "outside"));
  const { origin } = await hostOf(anna, "mount");
  expect((await read(`${origin}/inside`)).text).toBe("text");
  expect((await read(`${origin}/outside/key`)).status).toBe(404);
});

test("nothing but the files of its container answers at a file host", async () => {
  const { origin } = await hostOf();
  for (const path of [
    "/",
    "/dev/inbox",
    "/chat/models",
    "/samples/photo.jpg",
    "/..%2Fa",
    "/none",
  ]) {
    const { status, headers } = await read(origin + path, { Origin: service.url });
    expect([path, status]).toEqual([path, path.includes("..") ? 400 : 404]);
    expect(headers).not.toHaveProperty("access-control-allow-origin");
  }
  expect((await read(`${origin}/auth/send-code`, {}, "POST")).status).toBe(404);
  writeFileSync(join(folder, "sw.js"), "");
  expect((await read(`${origin}/sw.js`, { "Service-Worker": "script" })).status).toBe(404);
  const upgrade = { Connection: "Upgrade", Upgrade: "websocket" };
  expect((await read(`${origin}/ws/mux`, upgrade)).status).toBe(404);
  const unknown = origin.replace(/\w+\./, `${"0".repeat(32)}.`);
  expect((await read(`${unknown}/sw.js`)).status).toBe(404);
});

test("a document of any length and encoding gets the script of its frame, and is downloaded without", async () => {
  const { origin } = await hostOf();
  const [start, end] = [
    `<meta charset="iso-8859-1"><body>\xe4${"x".repeat(200_000)}`,
    "\xe4</body>\n",
  ];
  writeFileSync(join(folder, "ä (1).html"), start + end, "latin1");
  const address = `${origin}/${encodeURIComponent("ä (1).html")}`;
  const withScript = `${start}\xe4${FILE_HOST_BRIDGE}</body>\n`;

  const page = await read(address, { "Sec-Fetch-Dest": "iframe" });
  expect(page.content.toString("latin1") === withScript).toBe(true);
  expect(page.headers["content-type"]).toBe("text/html");
  const part = await read(address, { Range: "bytes=199990-200020" });
  expect(part.content.toString("latin1")).toBe(withScript.slice(199_990, 200_021));
  const fetched = await read(address, { "Sec-Fetch-Dest": "empty" });
  expect(fetched.content.toString("latin1") === start + end).toBe(true);
  const download = await read(`${address}?t=1&download=1`);
  expect(download.content.toString("latin1") === start + end).toBe(true);
  expect(download.headers["content-disposition"]).toBe(
    "attachment; filename*=UTF-8''%C3%A4%20%281%29.html",
  );
});

test("a document shows in frames of the client alone, and a closed one gets no JSON for its modules", async () => {
  const { origin } = await hostOf();
  const closed = (await hostOf(anna, containerId, "&closed=1")).origin;
  for (const name of ["a.html", "a.svg", "a.txt", "a.json"]) writeFileSync(join(folder, name), "1");
  const asked = async (address: string, destination: string) => {
    const { status, headers } = await read(address, { "Sec-Fetch-Dest": destination });
    return [status, headers["content-type"], headers["content-security-policy"]];
  };
  const framed = `frame-ancestors 'self' http://127.0.0.1:${new URL(service.url).port} `;
  const onlyFramed = expect.stringMatching(new RegExp(`^${framed}`));
  const html = "text/html; charset=utf-8";
  expect(await asked(`${origin}/a.html`, "iframe")).toEqual([200, html, onlyFramed]);
  const tabs = ["a.html", "a.svg", "a.txt", "a.html?download=1"].map((name) =>
    asked(`${origin}/${name}`, "document"),
  );
  expect((await Promise.all(tabs)).map(([status]) => status)).toEqual([403, 403, 200, 200]);

  const closedTo = (end: RegExp) =>
    expect.stringMatching(new RegExp(`; connect-src data: blob:;.*; ${framed}.*${end.source}`));
  expect(await asked(`${closed}/a.html`, "iframe")).toEqual([200, html, closedTo(/invalid$/)]);
  const text = "text/plain; charset=utf-8";
  expect(await asked(`${closed}/a.json`, "iframe")).toEqual([200, text, closedTo(/; sandbox$/)]);
  expect(await asked(`${closed}/none`, "iframe")).toEqual([404, text, closedTo(/; sandbox$/)]);
  expect((await asked(`${origin}/a.json`, "script"))[1]).toMatch(/^application\/json/);
});

test("a player learns at once that a film is gone", async () => {
  const { origin } = await hostOf();
  const played = await read(`${origin}/gone.mp4`, { "Sec-Fetch-Dest": "video" });
  expect(played).toMatchObject({ status: 404, text: "" });
});

test("a drawing comes within a document where a frame asks for it", async () => {
  const { origin } = await hostOf();
  writeFileSync(join(folder, "a.svg"), "<svg/>");
  const framed = await read(`${origin}/a.svg?t=1`, { "Sec-Fetch-Dest": "iframe" });
  expect(framed.headers["content-type"]).toContain("text/html");
  expect(framed.text).toContain(FILE_HOST_BRIDGE);
  const drawn = await read(`${origin}/a.svg?picture`, { "Sec-Fetch-Dest": "image" });
  expect(drawn).toMatchObject({ text: "<svg/>" });
  expect(drawn.headers["content-type"]).toContain("image/svg+xml");
});

test("an upload of a message is played in parts", async () => {
  const form = new FormData();
  form.append("file", new File(["0123456789"], "a.webm", { type: "video/webm" }));
  const upload = `POST /spaces/${anna.spaceId}/thread-files/upload`;
  const { path, containerId } = (await ask(service.url, upload, form, anna.token)).body;
  const { origin } = await hostOf(anna, containerId);
  const part = await read(`${origin}/${path}`, { Range: "bytes=2-4" });
  expect(part).toMatchObject({ status: 206, text: "234" });
  expect(part.headers).toMatchObject({
    "content-type": "video/webm",
    "content-range": "bytes 2-4/10",
  });
});
