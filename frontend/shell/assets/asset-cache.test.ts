/*
 * Runs `AssetCache` against real HTTP servers on this machine and a real folder, so that requests,
 * headers and stored files can all be checked. `serve` starts a server for one test and gives its
 * address; `openCache` gives a cache with a way to list its files. The tests cover shared fetches,
 * the choice of type and file ending, failures that keep the old copy, and what headers a site
 * gets to see. Time comes from the test host's clock, which a test moves on by hand.
 */
import { existsSync, readdirSync } from "node:fs";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { testShell } from "../testing.ts";
import { AssetCache } from "./asset-cache.ts";

const png = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  "base64",
);
/**
 * The fill applies only in a dark scheme, so resolving the scheme changes the text in a way a test
 * can see.
 */
const svg =
  '<svg><style>@media (prefers-color-scheme:dark){#p{fill:#fff}}</style><path id="p"/></svg>';

async function serve(answer: RequestListener): Promise<string> {
  // Port 0 lets the system choose a free one. It is known only once the server listens, hence the
  // wait below.
  const server = createServer(answer).listen(0, "127.0.0.1");
  await vi.waitFor(() => expect(server.listening).toBe(true));
  onTestFinished(() => {
    // `close` alone waits for open responses, and some tests leave theirs unfinished.
    server.closeAllConnections();
    server.close();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

function openCache() {
  const { host } = testShell();
  const folder = join(host.app.getPath("userData"), "asset-cache");
  // The folder does not exist until the first picture is stored.
  const files = () => (existsSync(folder) ? readdirSync(folder) : []);
  return { host, asset: new AssetCache(folder, host, host.clock), files };
}

const dataUri = (type: string, bytes: Buffer | string) =>
  `data:${type};base64,${Buffer.from(bytes).toString("base64")}`;

test("a picture that two windows miss at once is fetched once, and stays until a page removes it", async () => {
  let asked = 0;
  const site = await serve((_, response) => {
    asked += 1;
    response.setHeader("Content-Type", "image/png").end(png);
  });
  const { asset, files } = openCache();
  expect(asset.read("icon:a")).toBeNull();

  // Both calls build an equal request, whose JSON is the key under which the running fetch is
  // shared.
  const write = () => asset.writeRemote({ id: "icon:a", url: `${site}/a` });
  const copy = { uri: dataUri("image/png", png), contentType: "image/png" };
  expect(await Promise.all([write(), write()])).toEqual([copy, copy]);
  expect([asked, files().length]).toEqual([1, 1]);
  expect(asset.read("icon:a")).toBe(copy.uri);

  asset.delete("icon:a");
  expect([asset.read("icon:a"), files()]).toEqual([null, []]);
});

test("a picture is stored as what it is, in the place of the last one", async () => {
  let answer: [type: string, body: Buffer | string] = ["image/png", png];
  const site = await serve((_, response) => {
    if (answer[0]) response.setHeader("Content-Type", answer[0]);
    response.end(answer[1]);
  });
  const { asset, files } = openCache();
  const store = async (path: string, type: string, body: Buffer | string, id = "icon:a") => {
    answer = [type, body];
    const written = await asset.writeRemote({ id, url: site + path, colorScheme: "dark" });
    // A file name is the SHA-256 of the id in hex, 64 characters, and then the ending, so the
    // slice leaves ".png" or nothing.
    return [written?.contentType, files().map((name) => name.slice(64)), asset.read(id)];
  };
  const asPng = ["image/png", [".png"], dataUri("image/png", png)];
  expect(await store("/a", "image/png", png)).toEqual(asPng);
  // The server calls it an icon, but the bytes are a PNG already and are kept as they are, under
  // the PNG type.
  expect(await store("/favicon.ico", "image/x-icon", png)).toEqual(asPng);
  // So general a type says nothing about the picture, so the address decides, whatever its case
  // and despite the query.
  expect(await store("/a.SVG?v=2", "application/octet-stream", svg)).toEqual([
    "image/svg+xml",
    [".svg"],
    dataUri("image/svg+xml", svg),
  ]);
  expect(await store("/A.JPEG", "", "jpeg")).toEqual([
    "image/jpeg",
    [".jpg"],
    dataUri("image/jpeg", "jpeg"),
  ]);
  // A type without a known ending is returned to the caller, but the file gets a bare name from
  // which `read` can tell no type, so it answers null.
  expect(await store("/a", "x/y", "unknown")).toEqual(["x/y", [""], null]);

  asset.delete("icon:a");
  // Only an id that begins with "favicon:" has its colours resolved; the same SVG under "icon:a"
  // was stored unchanged above.
  const [type, , read] = await store("/a", "image/svg+xml; charset=utf-8", svg, "favicon:dark:a");
  const drawn = svg.replace('"p"', '"p" fill="#fff"');
  expect([type, read]).toEqual(["image/svg+xml; charset=utf-8", dataUri("image/svg+xml", drawn)]);
});

test("what does not come leaves the copy that is there", async () => {
  const asked: string[] = [];
  const site = await serve(({ url = "" }, response) => {
    asked.push(url);
    if (url === "/good") response.setHeader("Content-Type", "image/png").end(png);
    // The body is a good picture, so it is the status alone that turns it down.
    if (url === "/missing") response.writeHead(404).end(png);
    if (url === "/page") response.setHeader("Content-Type", "text/html").end("<p>Hi</p>");
    if (url === "/elsewhere") response.writeHead(302, { Location: "file:///etc/hostname" }).end();
    if (url === "/endless") {
      // Each chunk is sent once the last has been written, and the error after the connection
      // closes ends the chain.
      const more = (error?: unknown) => error || response.write(Buffer.alloc(1_000_000), more);
      more();
    }
  });
  const { host, asset } = openCache();
  const write = (url: string) => asset.writeRemote({ id: "icon:a", url });
  const copy = await write(`${site}/good`);
  for (const path of ["/missing", "/page", "/elsewhere", "/endless"]) {
    expect([path, await write(site + path)]).toEqual([path, null]);
  }
  for (const url of ["file:///etc/hostname", "data:image/png,a", "nowhere"]) {
    expect([url, await write(url)]).toEqual([url, null]);
  }

  // The server has no answer for this path, so only the clock can end the request. It is moved on
  // after the request has arrived.
  const waiting = write(`${site}/silent`);
  await vi.waitFor(() => expect(asked).toContain("/silent"));
  host.clock.advance(10_000);
  expect(await waiting).toBeNull();
  expect(asset.read("icon:a")).toBe(copy?.uri);
});

test("a picture comes also from a site that has a name on this machine alone", async () => {
  const site = await serve(({ headers }, response) => {
    response.setHeader("Content-Type", "text/x-name").end(headers.host);
  });
  const { asset } = openCache();
  const url = site.replace("127.0.0.1", "shop.localhost");
  // The server replies with the Host header it received, port included, which shows that the name
  // was kept while the connection went to this machine.
  const picture = { uri: dataUri("text/x-name", new URL(url).host), contentType: "text/x-name" };
  expect(await asset.writeRemote({ id: "icon:a", url })).toEqual(picture);
});

test("a site hears only who asks, and another one that it names not even that", async () => {
  const heard: object[] = [];
  const other = await serve(({ headers: { authorization, cookie } }, response) => {
    heard.push({ authorization, cookie });
    response.setHeader("Content-Type", "image/png").end(png);
  });
  // Both servers share an address and differ in port, which is enough to make the redirect lead to
  // another origin.
  const site = await serve(({ headers }, response) => {
    heard.push({ authorization: headers.authorization, "x-api-key": headers["x-api-key"] });
    response.writeHead(302, { Location: other }).end();
  });
  const { asset } = openCache();
  const headers = { Authorization: "Bearer t", COOKIE: "a=1", "X-Api-Key": "secret" };
  expect(await asset.writeRemote({ id: "icon:a", url: site, headers })).not.toBeNull();
  // `toEqual` ignores undefined properties, so {} means that neither header came, and the first
  // entry that "x-api-key" was held back.
  expect(heard).toEqual([{ authorization: "Bearer t" }, {}]);
});
