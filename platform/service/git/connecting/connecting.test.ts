/*
 * Runs a real service in a temporary folder for each test and connects git repositories to a drive
 * through its HTTP routes. The service itself serves the sample repositories under `/git/`, so a
 * clone goes over the network and back to the same process. Cloning goes on after the answer to a
 * connect, so tests take the id from the answer and wait with `cloned` until the item's row shows
 * an outcome. They then look at rows, at the checkout on disk, or at a further request. `service`,
 * `anna` and `folder` are shared by the helpers, which read them at the moment of the call, so a
 * test can restart or move the service by assigning them anew.
 */
import { execFileSync } from "node:child_process";
import { generateKeyPairSync, randomUUID } from "node:crypto";
import { once } from "node:events";
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import {
  afterAll,
  afterEach,
  beforeAll,
  beforeEach,
  expect,
  onTestFinished,
  test,
  vi,
} from "vitest";
import { Tokens } from "../../auth/tokens.ts";
import type { TestService } from "../../contract.ts";
import type { Database } from "../../database.ts";
import { signIn, type TestUser } from "../../sync/testing.ts";
import { ask } from "../../test-requests.ts";
import { startTestService } from "../../testing.ts";

/**
 * Tests that restart the service must assign the new one here: the helpers ask this one, and
 * `afterEach` closes whatever it holds last.
 */
let service: TestService;
let anna: TestUser;
let folder: string;

/** Has the sample repositories. Git takes many processes to make them, so they are made once, and copied. */
const prepared = mkdtempSync(join(tmpdir(), "repositories-"));

// The request to `/git/` is what brings the sample repositories into being beside `service.db`.
// Its answer doesn't matter; what counts is the folder `repositories` that `beforeEach` copies.
beforeAll(async () => {
  const maker = await startTestService({ file: join(prepared, "service.db") });
  await fetch(`${maker.url}/git/acme/website.git/info/refs`);
  await maker.close();
});
afterAll(() => rmSync(prepared, { recursive: true }));

// The order matters: the repositories must lie in the folder before the service starts there, and
// `setOffice` needs the space of the signed-in `anna`.
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "connecting-"));
  cpSync(join(prepared, "repositories"), join(folder, "repositories"), { recursive: true });
  service = await startTestService({ file: join(folder, "service.db") });
  anna = await signIn(service.url, "anna");
  setOffice("online");
});
// The service is closed before its folder goes. Where a test has made `folder` a symbolic link,
// this removes only the link, and the test itself removes what it led to.
afterEach(async () => {
  await service.close();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Writes the row of the computer "office" past the routes, so no real device has to connect.
 * Calling it again with another state changes the same row.
 */
function setOffice(connection_state: string) {
  const space_ids = JSON.stringify([anna.spaceId]);
  service.writeRow("computers", "office", { type: "device", space_ids, connection_state });
}

/**
 * Takes the method and the path in one string, so "POST git/connect" becomes `POST
 * /spaces/<id>/git/connect`. The space is Anna's whoever asks, so passing another user tests what
 * that user may do in her space. A path can't contain a space, because the split would cut it
 * there.
 */
function call(route: string, body: object | null = null, user = anna) {
  const [method, path] = route.split(" ");
  return ask(service.url, `${method} /spaces/${anna.spaceId}/${path}`, body, user.token);
}

/**
 * `options` come last and so replace the defaults, such as the name, the computer or the way to
 * authenticate.
 */
function connect(repoUrl: string, options: object = {}, user = anna) {
  // The name is what follows the last slash, without ".git": `.../git/acme/website.git` gives
  // "website". The first group is lazy, or it would take the ending too.
  const path = /([^/]*?)(\.git)?$/.exec(repoUrl)?.[1];
  const request = { repoUrl, path, authMode: "public", checkoutComputerId: "office", ...options };
  return call("POST git/connect", request, user);
}

/**
 * A function and not a constant, because the address changes when the service starts on another
 * port.
 */
const addressOf = (name: string) => `${service.url}/git/${name}.git`;

const itemOf = (id: string) => service.select("SELECT * FROM drive_items WHERE id = ?", [id])[0];

/**
 * Waits up to 20 seconds for a branch or an error, and returns the row in both cases, so callers
 * must check which it was. After a retry it relies on the request having cleared the old outcome
 * before it answers; otherwise it would return that at once.
 */
async function cloned(id: string) {
  await vi.waitFor(() => expect(itemOf(id)?.branch || itemOf(id)?.sync_error).toBeTruthy(), 20_000);
  return itemOf(id);
}

test("a repository comes into the drive, beside what has its name already, and its files open", async () => {
  const disk = join(folder, "computers/office", anna.spaceId);
  // This folder belongs to no drive item. The clone must leave it alone and go to "website 2",
  // while the item in the drive is still called "website".
  mkdirSync(join(disk, "website"), { recursive: true });
  // An address copied from a browser may carry a query and a fragment. The row is expected to hold
  // the address without them.
  const { body } = await connect(`${addressOf("acme/website")}?tab=readme#install`, {
    path: "website",
  });
  const first = await cloned(body.id);
  expect(first).toMatchObject({
    name: "website",
    type: "mount",
    branch: "main",
    commit_hash: expect.stringMatching(/^[0-9a-f]{40}$/),
    repo_url: addressOf("acme/website"),
    checkout_path: join(disk, "website 2"),
  });
  const listed = await call(`GET fs?containerId=${body.id}&path=`);
  expect(listed.body.entries.map(({ name }: { name: string }) => name)).toContain("index.html");

  // Here the name is taken in the drive itself, so the item becomes "website 2". An empty
  // repository has a branch but no commit, which still counts as an outcome for `cloned`.
  const second = await cloned(
    (await connect(addressOf("acme/empty"), { path: "website" })).body.id,
  );
  expect(second).toMatchObject({ name: "website 2", branch: "main", commit_hash: null });

  // Programs on the computer would take what lies in these for their user's own.
  const folders = { ".github": "github", ".config": "config", node_modules: "repository" };
  // The items keep their names in the drive, and only the folders on disk differ: ".github" lies
  // in "github", and "node_modules" in "repository".
  for (const [name, place] of Object.entries(folders)) {
    const { body } = await connect(addressOf("acme/empty"), { path: name });
    const checkout_path = join(disk, place);
    expect(await cloned(body.id)).toMatchObject({ name, sync_error: null, checkout_path });
  }
  // Finished clones leave nothing behind in the service's folder for unfinished ones. The folder
  // itself must exist, as reading a missing one throws.
  expect(readdirSync(join(folder, "unfinished"))).toEqual([]);
});

test("a repository comes beside the place of an item whose files are missing", async () => {
  const { body } = await connect(addressOf("acme/website"));
  const place = String((await cloned(body.id))?.checkout_path);
  rmSync(place, { recursive: true });
  // "Website" differs from "website" only in case, and nothing lies on disk under either name. The
  // place still counts as taken, because the first item's row names it, and so the retry below can
  // return there.
  const other = await connect(addressOf("acme/empty"), { path: "Website" });
  const beside = place.replace(/website$/, "Website 2");
  expect(await cloned(other.body.id)).toMatchObject({ checkout_path: beside });
  await call(`POST drive/retry-clone/${body.id}`);
  expect(await cloned(body.id)).toMatchObject({ checkout_path: place });
});

test("what can't be cloned is refused with the reason, and leaves nothing", async () => {
  // Each entry has the address, the options, the expected status and a part of the reason. 409 is
  // for what git itself reports, 400 for an unusable address or name, and 404 for a computer or
  // credential that the space doesn't have. The malformed addresses get the name "a", so that the
  // refusal can only be about the address: the empty one, for example, would yield an empty name.
  const refusals: [string, object, number, string][] = [
    [addressOf("acme/other"), {}, 409, "not found"],
    [addressOf("acme/notes"), {}, 409, "could not read Username"],
    [addressOf("acme/website"), { checkoutComputerId: "other" }, 404, "no such computer"],
    [addressOf("acme/website"), { path: ".." }, 400, "no name"],
    [addressOf("acme/website"), { authMode: "credential", credentialId: "x" }, 404, "credential"],
    ...[
      "ext::sh -c true",
      "file:///etc",
      "/etc",
      "--upload-pack=x",
      "a@-oProxyCommand=x:y",
      "",
    ].map((address): [string, object, number, string] => [
      address,
      { path: "a" },
      400,
      "no address",
    ]),
  ];
  for (const [address, options, status, reason] of refusals) {
    const { status: given, body } = await connect(address, options);
    // The address is compared along with the answer only so that a failure shows which entry it
    // belongs to.
    expect([address, given, body.error]).toEqual([
      address,
      status,
      expect.stringContaining(reason),
    ]);
  }
  // With the computer offline, even an address that could be cloned is refused. After this and the
  // refusals above, no item of type "mount" may exist.
  setOffice("offline");
  expect((await connect(addressOf("acme/website"))).status).toBe(503);
  expect(service.select("SELECT 1 FROM drive_items WHERE type = 'mount'")).toEqual([]);
});

// Connecting is enough to start the computer again: no request in between does so, and the row
// must say "online" once the clone is there.
test("a cloud computer that was stopped is woken for a repository", async () => {
  const { computerId } = (await call("POST computers/create", { type: "vorn-sandbox" })).body;
  await call(`POST computers/${computerId}/stop`);
  const options = { checkoutComputerId: computerId };
  const { body } = await connect(addressOf("acme/website"), options);
  expect(await cloned(body.id)).toMatchObject({ branch: "main", sync_error: null });
  const sql = "SELECT connection_state FROM computers WHERE id = ?";
  expect(service.select(sql, [computerId])).toEqual([{ connection_state: "online" }]);
});

test("who may wake no computer still waits for one that is being prepared", async () => {
  // Unlike in the test before, the computer isn't stopped, so connecting has nothing to wake and
  // only has to wait until it is ready.
  const { computerId } = (await call("POST computers/create", { type: "vorn-sandbox" })).body;
  const request = {
    repoUrl: addressOf("acme/website"),
    path: "website",
    authMode: "public",
    checkoutComputerId: computerId,
  };
  // Made by hand because `call` has no way to pass the forwarding header, which makes the request
  // look as if it came from outside.
  const answer = await fetch(`${service.url}/spaces/${anna.spaceId}/git/connect`, {
    method: "POST",
    // As through a tunnel.
    headers: { Authorization: `Bearer ${anna.token}`, "X-Forwarded-For": "203.0.113.7" },
    body: JSON.stringify(request),
  });
  expect(await cloned((await answer.json()).id)).toMatchObject({ branch: "main" });
});

test("a token opens a private repository, and lies nowhere but in the vault", async () => {
  const save = async (token: string) =>
    (await call("POST git/credentials/pat", { name: "Notes", token })).body.id;
  const chosen = (credentialId: string) => ({ authMode: "credential", credentialId });
  // The credential is tried while the request is still open, so a bad token is refused at once
  // with the server's own words. The `s` flag lets the pattern span the lines of git's output.
  const expired = await connect(addressOf("acme/notes"), chosen(await save("expired")));
  expect([expired.status, expired.body.error]).toEqual([
    409,
    // Git quotes the host.
    expect.stringMatching(/^remote: This repository needs a valid token.*Authentication failed/s),
  ]);

  const typed = await connect(addressOf("acme/notes"), chosen(await save("open-sesame")));
  // The user and password stand in the address itself, percent-encoded as URLs require. They must
  // be taken out before the address is stored, and kept as a credential of their own.
  const pasted = await connect(addressOf("acme/notes").replace("//", "//ben:open%20sesame@"));
  const [first, second] = [await cloned(typed.body.id), await cloned(pasted.body.id)];
  expect([first?.branch, second?.branch]).toEqual(["main", "main"]);
  expect(second?.repo_url).toBe(addressOf("acme/notes"));
  for (const item of [first, second]) {
    expect(readFileSync(join(String(item?.checkout_path), ".git/config"), "utf8")).not.toMatch(
      /sesame/,
    );
  }
  // `fetch=1` makes git ask the server again. As the checkout's config holds no token, success
  // here shows that the credential is supplied anew for each such request.
  const status = await call(`GET git/${second?.id}/status?fetch=1`);
  expect(status).toMatchObject({ status: 200, body: { ahead: 0, behind: 0, files: [] } });
  // Three rows: the expired token, which was saved before it was tried, the typed one, and the one
  // made from the pasted address, named after its user and host.
  const rows = service.select("SELECT name, service, fields, metadata FROM secrets ORDER BY name");
  expect(rows.map(({ name }) => name)).toEqual([
    "Notes",
    "Notes",
    `ben at ${new URL(service.url).host}`,
  ]);
  expect(JSON.stringify(rows)).not.toMatch(/sesame/);

  // Without its credential git asks as anybody could, and this repository is private, so the fetch
  // fails although the checkout is still there.
  await call(`DELETE git/credentials/${first?.credential_id}`);
  expect((await call(`GET git/${first?.id}/status?fetch=1`)).status).toBe(502);
});

/**
 * Makes the keys as PEM text. Without a passphrase the spread adds nothing, and the private key
 * stays unencrypted.
 */
const newKeys = (passphrase?: string) =>
  generateKeyPairSync("rsa", {
    modulusLength: 2048,
    publicKeyEncoding: { type: "pkcs1", format: "pem" },
    privateKeyEncoding: {
      type: "pkcs1",
      format: "pem",
      ...(passphrase && { cipher: "aes-256-cbc", passphrase }),
    },
  });

test("a key that asks for a passphrase, and a public one, are not kept", async () => {
  const { privateKey, publicKey } = newKeys("secret");
  for (const key of [privateKey, publicKey]) {
    const answer = await call("POST git/credentials/ssh-key", { name: "Mine", privateKey: key });
    expect(answer).toMatchObject({
      status: 400,
      body: { error: expect.stringContaining("without a passphrase") },
    });
  }
  expect(service.select("SELECT 1 FROM secrets")).toEqual([]);
});

test("no credential goes to another server than its own, whoever names that", async () => {
  const heard: string[] = [];
  // Answers 401 with a `Basic` challenge, which invites git to send a credential if it has one.
  // Requests without the header are noted as "", so that they can be filtered out at the end.
  const trap = createServer(({ headers }, response) => {
    heard.push(headers.authorization ?? "");
    response.writeHead(401, { "WWW-Authenticate": "Basic" }).end();
  });
  // Port 0 lets the system choose a free one, which is known only after the server has begun to
  // listen.
  await once(trap.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void trap.close());
  const trapAddress = `http://127.0.0.1:${(trap.address() as AddressInfo).port}/acme/notes.git`;

  const ben = await signIn(service.url, "ben");
  // Ben becomes a member of Anna's space, so that refusals come from the rules for credentials and
  // not from a lack of access to the space.
  service.writeRow("user_space_memberships", randomUUID(), {
    user_id: ben.userId,
    space_id: anna.spaceId,
  });
  const add = async (kind: string, secret: object) =>
    (await call(`POST git/credentials/${kind}`, { name: "Mine", ...secret })).body.id;
  const choose = (address: string, credentialId: string, user = anna) =>
    connect(address, { authMode: "credential", credentialId }, user);

  // Two equal tokens in different states: the first opens a repository below and is bound to its
  // server from then on, while the second stays without a server.
  const used = await add("pat", { token: "open-sesame" });
  const unused = await add("pat", { token: "open-sesame" });
  const key = await add("ssh-key", { privateKey: newKeys().privateKey });
  const { body } = await choose(addressOf("acme/notes"), used);
  await cloned(body.id);
  const page = (await call("GET git/github/install-url")).body.url;
  await fetch(page, { method: "POST", body: new URLSearchParams({ account: "acme" }) });
  const [account] = (await call("POST git/github/sync-installations")).body.credentials;

  // Ben is refused for two reasons: the used token and the account belong to another server, and
  // the unused token and the key may be used first only by Anna, who added them.
  for (const id of [used, unused, key, account.id]) {
    expect((await choose(trapAddress, id, ben)).status).toBe(403);
  }
  // The unused token and the key are left out here, as Anna has added them and may choose their
  // first server herself.
  for (const id of [used, account.id]) expect((await choose(trapAddress, id)).status).toBe(403);
  // Once a token has its server, other members may use it there.
  expect((await choose(addressOf("acme/notes"), used, ben)).status).toBe(200);

  // Members can write this column.
  service.writeRow("drive_items", body.id, { repo_url: trapAddress });
  // A retry takes the address from the row, not from a user's choice. The credential doesn't fit
  // the changed address, so git goes without one and fails when asked for a user name.
  await call(`POST drive/retry-clone/${body.id}`);
  expect((await cloned(body.id))?.sync_error).toContain("could not read Username");
  expect(heard.filter(Boolean)).toEqual([]);

  // Signs a token for the computer "office" instead of a person. It is a member of the space, but
  // it has not added the credential and is refused even for the right server.
  const tokens = new Tokens({ all: service.select } as unknown as Database, service.clock, 900);
  const membership = { space_id: anna.spaceId, computer_id: "office" };
  service.writeRow("computer_space_memberships", randomUUID(), membership);
  const office = { ...anna, token: await tokens.sign("office") };
  expect((await choose(addressOf("acme/notes"), used, office)).status).toBe(403);
});

test("an account is installed on its page, and opens its repositories to the space", async () => {
  // Returns what has been installed since the page was last requested, not every account that the
  // space has.
  const found = async () => (await call("POST git/github/sync-installations")).body.credentials;
  const openPage = async () => (await call("GET git/github/install-url")).body.url;
  const install = async (page: string, account: string) => {
    const answer = await fetch(page, { method: "POST", body: new URLSearchParams({ account }) });
    return answer.text();
  };
  const page = await openPage();
  expect(await (await fetch(page)).text()).toContain("Install</button>");
  // Merely looking at the page installs nothing; only the POST in `install` does.
  expect(await found()).toEqual([]);
  expect(await install(page, "acme")).toContain("acme is connected");
  const [acme] = await found();
  expect(acme).toMatchObject({ name: "GitHub: acme", metadata: { accountLogin: "acme" } });

  const { repos } = (await call(`GET git/github/repos?credentialId=${acme.id}`)).body;
  expect(repos).toContainEqual({
    id: "acme/notes",
    fullName: "acme/notes",
    private: true,
    cloneUrl: addressOf("acme/notes"),
  });
  const options = { authMode: "credential", credentialId: acme.id };
  const { id } = (await connect(addressOf("acme/notes"), options)).body;
  expect(await cloned(id)).toMatchObject({ branch: "main" });

  // "Add account or org" waits for what comes from now on.
  const next = await openPage();
  // Asking for a new page starts the count afresh, so the account connected before is no longer
  // reported.
  expect(await found()).toEqual([]);
  await install(next, "other");
  await install(next, "acme");
  expect((await found()).map(({ name }: { name: string }) => name)).toEqual([
    "GitHub: other",
    "GitHub: acme",
  ]);
  // Installing an account that is already connected keeps its credential's id, so items that refer
  // to it go on working.
  expect((await found())[1].id).toBe(acme.id);
  // One more character makes an address that was never handed out, and it is refused.
  expect(await install(`${next}0`, "acme")).toContain("Out of date");

  // There lie the apps of all spaces.
  mkdirSync(join(folder, "repositories/apps/board.git"), { recursive: true });
  // An account named "apps" would match the folder made above. It can be installed, but its list
  // must stay empty.
  await install(next, "apps");
  const apps = (await found()).find(({ name }: { name: string }) => name === "GitHub: apps");
  const listed = await call(`GET git/github/repos?credentialId=${apps.id}`);
  expect(listed.body.repos).toEqual([]);

  // Who disconnects an account, and installs it again, has its repositories back.
  const check = async () => (await call(`GET git/${id}/status?fetch=1`)).status;
  // The item still names the credential deleted here. After the new installation `credentialOf`
  // finds none by that id and looks for an account by the owner in the address, "acme" in
  // `.../git/acme/notes.git`.
  await call(`DELETE git/credentials/${acme.id}`);
  expect(await check()).toBeGreaterThanOrEqual(400);
  await install(next, "acme");
  expect(await check()).toBe(200);
});

test("a clone that has failed says why, and one that was cut off is begun anew", async () => {
  const { body } = await connect(addressOf("acme/website"));
  // Closes the service right after the answer, without waiting for the clone. The next start must
  // take it up from the row alone.
  await service.close();
  // The port is kept, so the address already stored in the row still leads to the service.
  const { port } = new URL(service.url);
  const restart = async () => {
    service = await startTestService({ file: join(folder, "service.db"), port: Number(port) });
  };
  await restart();
  expect(await cloned(body.id)).toMatchObject({ branch: "main", sync_error: null });

  const failures = [
    [addressOf("acme/gone"), "not found"],
    // Members can write this column, and it leads to no file of the machine.
    [join(folder, "repositories/acme/notes.git"), "no address"],
  ];
  for (const [repo_url = "", reason] of failures) {
    service.writeRow("drive_items", body.id, { repo_url });
    await call(`POST drive/retry-clone/${body.id}`);
    const sync_error = expect.stringContaining(String(reason));
    expect(await cloned(body.id)).toMatchObject({ branch: null, sync_error });
  }
  // A retry with a good address must also clear the error that the last failure left in the row.
  service.writeRow("drive_items", body.id, { repo_url: addressOf("acme/website") });
  await call(`POST drive/retry-clone/${body.id}`);
  const item = await cloned(body.id);
  expect(item).toMatchObject({ branch: "main", sync_error: null });

  // Nobody's work is overwritten.
  writeFileSync(join(String(item?.checkout_path), "draft"), "mine");
  // The folder already holds a file that git doesn't know, so the clone goes to a new place, and
  // the old folder stays as it is. The row is read below without waiting, so the answer may come
  // only when the clone is complete.
  const again = await call(`POST drive/${body.id}/clone-to-computer`, { computerId: "office" });
  expect(again.body.checkoutPath).not.toBe(item?.checkout_path);
  expect(itemOf(body.id)).toMatchObject({ branch: "main", checkout_path: again.body.checkoutPath });
  expect(readFileSync(join(String(item?.checkout_path), "draft"), "utf8")).toBe("mine");
});

test("members read why a clone has failed, and not where things lie on the service's disk", async () => {
  const { body } = await connect(addressOf("acme/website"));
  await cloned(body.id);
  const { checkout_path } = itemOf(body.id) ?? {};
  // The parent of the checkout, where the space's repositories lie on this computer. With a file
  // in its place, no folder can be made there, and the clone fails with an error of the file
  // system, whose message would normally name the path.
  const computer = dirname(String(checkout_path));
  rmSync(computer, { recursive: true });
  writeFileSync(computer, "");
  await call(`POST drive/retry-clone/${body.id}`);
  const { sync_error } = (await cloned(body.id)) ?? {};
  expect(sync_error).toMatch(/EEXIST|ENOTDIR/);
  expect(sync_error).not.toContain(folder);
  rmSync(computer);
});

test("what git asks by itself is led to no app's code by a server elsewhere", async () => {
  const { body } = await connect(addressOf("acme/website"));
  await cloned(body.id);
  const repositories = join(folder, "repositories");
  // The app's repository must really exist, or the clone could fail just because nothing is there.
  cpSync(join(repositories, "acme/website.git"), join(repositories, "apps/board.git"), {
    recursive: true,
  });
  // Sends git on to the app's repository with the rest of the path kept: `/mine.git/info/refs`
  // leads to `/git/apps/board.git/info/refs`. `service.url` is read for each request, so this
  // still works after the restart below.
  const elsewhere = createServer(({ url }, answer) => {
    const there = `${service.url}/git/apps/board.git${url?.replace("/mine.git", "")}`;
    answer.writeHead(302, { Location: there }).end();
  });
  await once(elsewhere.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void elsewhere.close());
  const { port } = elsewhere.address() as AddressInfo;
  const repo_url = `http://127.0.0.1:${port}/mine.git`;
  const refusal = expect.stringContaining("The code of an app is only for programs");
  const checkout = String(itemOf(body.id)?.checkout_path);
  // First case, a fetch in an existing checkout: git takes the address from the remote in its
  // config, so that is changed directly.
  execFileSync("git", ["remote", "set-url", "origin", repo_url], { cwd: checkout });
  const asked = await call(`GET git/${body.id}/status?fetch=1`);
  expect(asked).toMatchObject({ status: 502, body: { error: refusal } });

  rmSync(checkout, { recursive: true });
  // Second case, a clone that the service begins by itself on starting. Without a branch the item
  // counts as unfinished; with the old one, `cloned` would also return at once.
  service.writeRow("drive_items", body.id, { repo_url, branch: null });
  await service.close();
  service = await startTestService({ file: join(folder, "service.db") });
  expect(await cloned(body.id)).toMatchObject({ branch: null, sync_error: refusal });
});

test("a repository that is connected again has its folder, with open work and what was deleted there", async () => {
  const { body } = await connect(addressOf("acme/website"));
  const { checkout_path, path } = (await cloned(body.id)) ?? {};
  const checkout = String(checkout_path);
  writeFileSync(join(checkout, "draft.txt"), "not committed");
  writeFileSync(join(checkout, "gone.txt"), "deleted");
  await call("POST fs/delete", { containerId: body.id, path: "gone.txt" });
  expect(readdirSync(checkout)).not.toContain("gone.txt");
  // Deleting the item is how a repository is disconnected. Its folder stays, and the file deleted
  // through the drive is put back into it.
  await anna.upload([{ table: "drive_items", op: "DELETE", id: body.id }]);
  expect(readFileSync(join(checkout, "gone.txt"), "utf8")).toBe("deleted");

  const { body: left } = await call(`GET git/disconnected/${body.id}`);
  expect(left).toEqual({ name: "website", by: anna.email });
  // The same name in the drive doesn't give another repository the folder that was left.
  const other = await connect(addressOf("acme/empty"), { path });
  expect((await cloned(other.body.id))?.checkout_path).not.toBe(checkout);
  // The same address brings back the old item with its id and folder. The count of 2 is
  // `draft.txt` and the restored `gone.txt`, neither of which was committed.
  const again = await connect(addressOf("acme/website"));
  expect(again.body.id).toBe(body.id);
  expect(await cloned(body.id)).toMatchObject({ checkout_path: checkout, uncommitted_count: 2 });
});

test("repositories follow the service to another folder and port, with work that nobody has pushed", async () => {
  const token = { name: "Mine", token: "open-sesame" };
  const credentialId = (await call("POST git/credentials/pat", token)).body.id;
  const options = { authMode: "credential", credentialId };
  const { body: notes } = await connect(addressOf("acme/notes"), options);
  const { body: left } = await connect(addressOf("acme/empty"));
  // Reads the path from the row each time, so after the move it gives the new place.
  const fileIn = (id: string) => join(String(itemOf(id)?.checkout_path), "draft.txt");
  for (const { id } of [notes, left]) {
    await cloned(id);
    writeFileSync(fileIn(id), "Not pushed");
    expect((await call(`POST git/${id}/commit`, { message: "Draft" })).status).toBe(200);
  }
  // One repository stays connected and the other is disconnected before the move, so both states
  // have to survive it.
  await anna.upload([{ table: "drive_items", op: "DELETE", id: left.id }]);

  await service.close();
  const moved = `${folder}-moved`;
  renameSync(folder, moved);
  // Runs after `afterEach`, which closes the service and removes the link, so the real folder
  // isn't taken from under a running service.
  onTestFinished(() => rmSync(moved, { recursive: true }));
  folder = `${folder}-link`;
  // The service is started through a link, so the path it is given differs from the real one that
  // programs may report.
  symlinkSync(moved, folder);
  service = await startTestService({ file: join(folder, "service.db") });
  anna = await signIn(service.url, "anna");

  // Read without waiting, so the new address must be in the row once the service has started. The
  // one commit ahead is the draft from before the move.
  expect(itemOf(notes.id)).toMatchObject({ repo_url: addressOf("acme/notes"), commits_ahead: 1 });
  // The push needs the token, so the credential must still count as one for this server although
  // its address has changed.
  expect((await call(`POST git/${notes.id}/push`, {})).status).toBe(200);
  expect(itemOf(notes.id)).toMatchObject({ commits_ahead: 0 });
  // The second round shows that a repository disconnected at the new place is found again too, not
  // only one left before the move.
  for (let time = 1; time <= 2; time++) {
    expect((await connect(addressOf("acme/empty"))).body.id).toBe(left.id);
    expect(readFileSync(fileIn(left.id), "utf8")).toBe("Not pushed");
    await anna.upload([{ table: "drive_items", op: "DELETE", id: left.id }]);
  }
});
