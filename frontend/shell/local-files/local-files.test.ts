// @vitest-environment happy-dom
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { FILE_HOST_BRIDGE } from "#shared/file-host-bridge/file-host-bridge.ts";
import { servingShell } from "../testing.ts";
import { parseRange } from "./file-response.ts";
import { registerLocalMediaProtocol } from "./local-media-protocol.ts";
import { registerMountProtocol } from "./mount-protocol.ts";

/**
 * The bytes repeat every 251, which does not divide the 64 KiB that a file stream reads at a time,
 * so a chunk that is lost, doubled or out of place shows in the comparison.
 */
const film = Uint8Array.from({ length: 300_017 }, (_, index) => index % 251);

/** A page of the program, on a device with some files. */
async function openPage() {
  const { host, shell, openWindow } = servingShell();
  registerLocalMediaProtocol(shell);
  registerMountProtocol(shell);
  const home = host.app.getPath("home");
  const root = join(home, "Plans");
  mkdirSync(join(root, "sub"), { recursive: true });
  for (const folder of [home, root, join(root, "sub")]) {
    writeFileSync(join(folder, "a b #1 (ö) 100%.mp4"), film);
    writeFileSync(join(folder, "index.html"), "<body>Grüße</body>");
  }
  // Beside the root and not in it, so the mount tests can try to reach it by a link and by a path
  // that climbs out.
  writeFileSync(join(home, "secret"), "hunter2");
  const { window, tovane } = await openWindow();
  type Request = Omit<Parameters<typeof host.request>[1], "url">;
  return {
    host,
    home,
    root,
    window,
    tovane,
    // The request is spread last, so a test can replace single fields, even the page by undefined.
    ask: (url: string, request?: Request) => host.request(window.page, { url, ...request }),
  };
}

function mediaUrl(path: string): string {
  // In base64url the whole path is one segment without slashes or signs that an address would need
  // escaped.
  return `tovane-local://media/${Buffer.from(path).toString("base64url")}?mime=video%2Fmp4`;
}

test.each([
  [null, 1000, [0, 999, false]],
  ["items=0-10", 1000, [0, 999, false]],
  ["bytes=0-1023", 1_000_000, [0, 1023, true]],
  ["bytes=500000-", 1_000_000, [500_000, 999_999, true]],
  ["bytes=0-9999999", 1000, [0, 999, true]],
  ["bytes=0-1,5-9", 1000, [0, 1, true]],
  ["bytes=-500", 1000, [500, 999, true]],
  ["bytes=-5000", 1000, [0, 999, true]],
])("the range %s of %i bytes", (header, size, range) => {
  // The values are compared in the order in which parseRange writes them: start, end, partial. For
  // the last 500 of 1000 bytes the start is 1000 - 500 = 500; for the last 5000 it would be -4000,
  // and is held at 0.
  expect(Object.values(parseRange(header, size))).toEqual(range);
});

test("a film comes in the parts that its player asks for, and a frame saves it", async () => {
  const { ask, root } = await openPage();
  const url = mediaUrl(join(root, "a b #1 (ö) 100%.mp4"));
  const whole = await ask(url);
  expect(Object.fromEntries(whole.headers)).toEqual({
    "Accept-Ranges": "bytes",
    "Cache-Control": "no-store",
    "Content-Length": "300017",
    "Content-Security-Policy": "sandbox",
    "Content-Type": "video/mp4",
  });
  expect(Buffer.from(await whole.arrayBuffer()).equals(film)).toBe(true);

  const part = await ask(url, { headers: new Headers({ Range: "bytes=100000-299999" }) });
  expect([part.status, part.headers.get("Content-Range")]).toEqual([
    206,
    "bytes 100000-299999/300017",
  ]);
  // The end of a range is part of it, that of subarray is not: 100000-299999 are 200000 bytes, up
  // to index 300000.
  expect(Buffer.from(await part.arrayBuffer()).equals(film.subarray(100_000, 300_000))).toBe(true);
  // The last byte is 300016, so a start equal to the size is the first that gets refused.
  const beyond = await ask(url, { headers: new Headers({ Range: "bytes=300017-" }) });
  expect([beyond.status, beyond.headers.get("Content-Range")]).toEqual([416, "bytes */300017"]);

  const saved = await ask(url, { isDocument: true });
  expect(saved.headers.get("Content-Disposition")).toBe(
    "attachment; filename*=UTF-8''a%20b%20%231%20%28%C3%B6%29%20100%25.mp4",
  );
  // Nobody reads this body, and cancelling it lets go of the file behind it.
  await saved.body?.cancel();
});

test("only a document of the program itself gets any file of the device", async () => {
  const { ask, home, host, root, window } = await openPage();
  const url = mediaUrl(join(home, "secret"));
  const guest = host.windows.createView(window, { role: "guest" });
  // The first four ask for the same file, so only who asks decides between 200 and 403. The last
  // two come from the right page, but a folder is no file and the other path does not exist, hence
  // 404.
  const answers = [
    await ask(url),
    await ask(url, { isMainFrame: false }),
    await ask(url, { page: undefined }),
    await host.request(guest.page, { url }),
    await ask(mediaUrl(root)),
    await ask(mediaUrl(join(home, "none"))),
  ];
  expect(answers.map(({ status }) => status)).toEqual([200, 403, 403, 403, 404, 404]);
  await answers[0]?.body?.cancel();
});

test("a folder is a site of its own, which nothing outside it belongs to", async () => {
  const { ask, home, root, tovane } = await openPage();
  // By its name this link lies within the root. Only the comparison of real paths finds that it
  // ends in the home folder, while the next one ends inside and is served.
  symlinkSync(join(home, "secret"), join(root, "leading-out"));
  symlinkSync(join(root, "sub"), join(root, "leading-in"));
  symlinkSync(root, join(home, "linked root"));
  const answersOf = async () => {
    // Only an empty path stands for index.html, so /sub/ is a folder and not found. The encoded
    // slash in /..%2Fsecret survives the parsing of the address and is decoded later, when the
    // path leaves the root. %00 decodes, but no file can have such a name; %E0 is an unfinished
    // UTF-8 sequence, and fails to decode.
    const paths = {
      "/": "Grüße",
      "/sub/index.html?t=1": "Grüße",
      "/leading-in/index.html": "Grüße",
      "/sub/": 404,
      "/none": 404,
      "/%00": 404,
      "/leading-out": 403,
      "/..%2Fsecret": 403,
      "/%E0": 400,
    };
    const answers = Object.keys(paths).map(async (path) => {
      const answer = await ask(`tovane-mount://c1${path}`);
      const text = await answer.text();
      return [path, answer.ok ? /Grüße/.exec(text)?.[0] : answer.status];
    });
    expect(Object.fromEntries(await Promise.all(answers))).toEqual(paths);
  };
  expect((await ask("tovane-mount://c1/index.html")).status).toBe(404);
  // The root itself may be given with a closing slash or be a link. Its real path has to be taken
  // too, or every file in the linked one would seem to lie outside.
  for (const folder of [`${root}/`, join(home, "linked root")]) {
    await tovane.mount.registerRoot("c1", folder);
    await answersOf();
  }
  await tovane.mount.clearRoot("c1");
  expect((await ask("tovane-mount://c1/index.html")).status).toBe(404);
});

test("a document gets the script of its frame, and what a script fetches is as it lies", async () => {
  const { ask, root, tovane } = await openPage();
  await tovane.mount.registerRoot("c1", root);
  // Only c1 is registered, and openHostOf leads from this name to the same folder. The policy goes
  // by the name that was asked for, so it is stricter here than for c1 below.
  const shown = await ask("tovane-mount://c1-closed/", { isDocument: true });
  expect(await shown.text()).toBe(`<body>Grüße${FILE_HOST_BRIDGE}</body>`);
  expect(shown.headers.get("Content-Security-Policy")).toMatch(
    /; connect-src data: blob:;.*; frame-ancestors 'self' http:\/\/localhost:5173$/,
  );
  expect(shown.headers.get("Content-Type")).toBe("text/html; charset=utf-8");
  // Written as latin1, the letter is the single byte E4, which is not valid UTF-8. The document
  // names its encoding itself, so the header leaves it out.
  writeFileSync(join(root, "old.html"), "<meta charset=windows-1252>\xe4", "latin1");
  const old = await ask("tovane-mount://c1/old.html", { isDocument: true });
  expect(old.headers.get("Content-Type")).toBe("text/html");
  // Without a declaration, or with one of UTF-8 that the byte FC contradicts, the header has to
  // name windows-1252.
  for (const name of ["", "<meta charset='utf-8'>"]) {
    writeFileSync(join(root, "old.html"), `${name}M\xfcnchen`, "latin1");
    const { headers } = await ask("tovane-mount://c1/old.html", { isDocument: true });
    expect(headers.get("Content-Type")).toBe("text/html; charset=windows-1252");
  }
  // Not asked for as a document, the same file comes without the script, byte for byte.
  const opened = await ask("tovane-mount://c1/index.html");
  expect(await opened.text()).toBe("<body>Grüße</body>");
  expect(opened.headers.get("X-Content-Type-Options")).toBe("nosniff");
  expect(opened.headers.get("Content-Security-Policy")).toBe(
    "frame-ancestors 'self' http://localhost:5173",
  );
});
