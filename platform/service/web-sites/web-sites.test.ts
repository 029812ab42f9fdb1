/*
 * Tests the sample sites over HTTP, with a service that is started for each test and closed after
 * it. `visit` connects to the loopback address and names the wanted site in the `Host` header, so
 * no name has to be resolved. It keeps no cookies and follows no redirects: a test that needs a
 * cookie passes it on itself.
 */
import { once } from "node:events";
import { request } from "node:http";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { TestService } from "../contract.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

let service: TestService;

beforeEach(async () => {
  service = await startTestService();
});
afterEach(() => service.close());

/** Names below `localhost` lead to this machine in browsers only. */
async function visit(address: string, headers: Record<string, string> = {}, sent?: string) {
  const { host, pathname, search } = new URL(address);
  // The port comes from the running service, so an address may leave it out.
  const { port } = new URL(service.url);
  const path = pathname + search;
  const all = { Host: host, Accept: "text/html", ...headers };
  // Any body makes a POST, even an empty one.
  const method = sent === undefined ? "GET" : "POST";
  const asked = request({ host: "127.0.0.1", port, method, path, headers: all }).end(sent);
  const [answer] = await once(asked, "response");
  return { status: answer.statusCode, headers: answer.headers, page: await text(answer) };
}

/**
 * Gives the addresses as they are written, so relative ones have to be resolved against their
 * page.
 */
const linksOf = (page: string) =>
  [...page.matchAll(/ (?:href|src)="([^"]+)"/g)].map(([, to]) => to);

test("every link of the sites leads to a page, and nothing else of the service is there", async () => {
  const origins = ["one", "two"].map(
    (name) => `http://${name}.localhost:${new URL(service.url).port}`,
  );
  const seen = new Set<string>();
  const left = [`${origins[0]}/`];
  // The list grows while it is walked, as `for...of` also reaches what is pushed meanwhile. `seen`
  // brings it to an end, though the pages link in circles.
  for (const address of left) {
    if (seen.has(address) || !address.startsWith("http")) continue;
    seen.add(address);
    // "/slow?ms=60000" is asked for as "/slow?ms=0", so the walk need not wait; `seen` keeps the
    // address as it was linked.
    const { status, page, headers } = await visit(address.replace(/(ms|seconds)=\d+/, "$1=0"));
    expect([address, status]).toEqual([address, 200]);
    if (!headers["content-type"]?.startsWith("text/html")) continue;
    left.push(...linksOf(page).map((link) => new URL(link as string, address).href));
  }
  const paths = ["/", "/ads", "/asks", "/clock", "/dark", "/film", "/form", "/long"];
  const pages = origins.flatMap((origin) => paths.map((path) => origin + path));
  // Makes sure that the walk got round both villages, since one that found no links would pass the
  // checks in the loop.
  expect([...seen]).toEqual(expect.arrayContaining(pages));
  for (const path of ["/dev/inbox", "/chat/models", "/samples/photo.jpg"]) {
    expect([path, (await visit(`${origins[0]}${path}`)).status]).toEqual([path, 404]);
  }
});

test("no form is read that is longer than anybody types", async () => {
  const send = (length: number) => {
    const sent = `username=ada&password=${"x".repeat(length)}`;
    return visit("http://one.localhost/sign-in", {}, sent);
  };
  expect([(await send(10)).status, (await send(200_000)).status]).toEqual([303, 413]);
});

test("the guest book counts the visits of a browser, and shows what was typed as text", async () => {
  const first = await visit("http://one.localhost/form");
  const cookie = first.headers["set-cookie"]?.[0] ?? "";
  // A year is 31536000 s. The pattern is open at its end, so the eighth digit does no harm.
  expect(cookie).toMatch(/Max-Age=\d{7}/);
  const second = await visit("http://one.localhost/form?name=%3Cb%3E", { Cookie: cookie });
  expect([first, second].map(({ page }) => /Visit \d+/.exec(page)?.[0])).toEqual([
    "Visit 1",
    "Visit 2",
  ]);
  expect(second.page).toContain("Thank you, &lt;b&gt;!");
});

test("forty more villages have a name and an origin each, and list all that a form has sent", async () => {
  const sent = "companion=Ann&companion=Bo&letter=%3Ci%3E";
  for (const [host, name] of [
    ["site1", "Site 1"],
    ["site40", "Site 40"],
  ]) {
    const { page } = await visit(`http://${host}.localhost/form?${sent}`);
    expect(page).toContain(`<title>Guest book – ${name}</title>`);
    // On this page only the list of sent fields has `<li>` elements, so the match gives just
    // these, in the order of the query.
    expect([...page.matchAll(/<li>(.*?)<\/li>/g)].map(([, entry]) => entry)).toEqual([
      "companion: Ann",
      "companion: Bo",
      "letter: &lt;i&gt;",
    ]);
  }
  // The further villages form a ring, so the last leads back to the first.
  expect((await visit("http://site40.localhost/")).page).toMatch(
    /http:\/\/site1\.localhost:\d+\/"/,
  );
  expect((await visit("http://site41.localhost/clock")).status).toBe(404);
  // This host has an origin of its own, but shares name and look with "one".
  expect((await visit("http://accounts.one.localhost/sign-in")).page).toContain(
    "<title>Sign in – One</title>",
  );
});

test("the search engine lists the pages that have all words", async () => {
  const find = async (words: string) => {
    const { page } = await visit(`http://search.localhost/search?q=${encodeURIComponent(words)}`);
    return linksOf(page).filter((link) => link?.startsWith("http"));
  };
  // Capitals and double spaces make no difference. "bear" is also on the guest book page, but
  // "wood" only in the chronicle, which leaves "/long" of each village.
  expect(await find("BEAR  wood")).toEqual([
    expect.stringMatching(/^http:\/\/one\.localhost:\d+\/long$/),
    expect.stringMatching(/^http:\/\/two\.localhost:\d+\/long$/),
  ]);
  // Both words occur, but on different pages.
  expect(await find("bear camera")).toEqual([]);
  // Tags are cut out before the search, so they cannot be found.
  expect(await find("<script>")).toEqual([]);
});

test('the search engine completes a text, but for one with "nothing"', async () => {
  const complete = async (text: string) => {
    const query = `client=firefox&q=${encodeURIComponent(text)}`;
    const { headers, page } = await visit(`http://search.localhost/complete/search?${query}`);
    expect(headers).not.toHaveProperty("access-control-allow-origin");
    return JSON.parse(page);
  };
  const [text, found] = await complete("shoes & socks");
  expect([text, found.slice(0, 3)]).toEqual([
    "shoes & socks",
    ["shoes & socks", "Shoes & socks", "shoes & socks size"],
  ]);
  // The text, its other spelling and eight endings.
  expect(found).toHaveLength(10);
  expect(await complete("Nothing new")).toEqual(["Nothing new", []]);
});

test("a site fails when that was asked for", async () => {
  await ask(service.url, "POST /dev/faults", {
    method: "GET",
    path: "/long",
    status: 503,
    times: 1,
  });
  const asked = () => visit("http://two.localhost/long").then(({ status }) => status);
  // The fault is set for one time, so it uses itself up on the first visit and the second gets the
  // page.
  expect([await asked(), await asked()]).toEqual([503, 200]);
});
