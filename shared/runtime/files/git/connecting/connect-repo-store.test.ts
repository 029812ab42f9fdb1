/*
 * Exercises the connect form through its public methods, with the network and the database
 * replaced by stubs. openForm builds a runtime, opens the form on it and hands back the levers:
 * `asked` records the requests, `answers` decides the replies, and `sync` plays the database
 * delivering credential rows. Opening comes before syncing, because the store's constructor is
 * what registers the row callback.
 */
import { observable, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import { Places } from "#platform/computer/places.ts";
import { describeComputer } from "#platform/computer/report.ts";
import type { SqlRow } from "../../../../sync/engine.ts";
import type { OnRows } from "../../../ground/db/query.ts";
import { testAuth, testRuntime } from "../../../testing.ts";
import { type ConnectRepoStore, openConnectRepo } from "./connect-repo-store.ts";

const { config } = describeComputer(new Places("/"), {}, { PATH: process.env.PATH ?? "" });
const device = { type: "device", config };
const cloud = { type: "vorn-sandbox", config };

/**
 * Between them these cover the outcomes of checkoutComputers: online, offline but wakeable
 * (asleep), offline for good (off), unable to clone because of an empty config (phone) and
 * unlinked (gone). The label Alma differs from its id, so that sorting by label shows.
 */
const computers: Record<string, SqlRow> = {
  office: { ...device, id: "office", label: "Office", connection_state: "online" },
  laptop: { ...device, id: "laptop", label: "Laptop", connection_state: "online" },
  asleep: { ...cloud, id: "asleep", label: "Asleep", connection_state: "offline" },
  off: { ...device, id: "off", label: "Alma", connection_state: "offline" },
  phone: { id: "phone", label: "Phone", config: "{}", connection_state: "online" },
  gone: { ...device, id: "gone", label: "Gone", lifecycle_operation: "unlinked" },
};

/**
 * The name falls back to the id; `more` is spread last and can replace it.
 */
const row = (id: string, service: string, more: SqlRow = {}): SqlRow => ({
  id,
  name: id,
  service,
  ...more,
});

/** The form of someone whose space has these computers. The service answers each route as `answers` says. */
function openForm({
  have = ["office"],
  here = null as string | null,
  answers = {} as object,
} = {}) {
  // Does nothing until watchRows is called and puts the store's callback here.
  let deliver: OnRows = () => {};
  const asked: [string, unknown?][] = [];
  const fetch = vi.fn(async (url: unknown, init?: RequestInit) => {
    const { pathname, search } = new URL(String(url));
    // Shortens a request to the key used in `answers`: a POST to /spaces/home/git/connect becomes
    // "POST connect", and a query string stays attached.
    const route = `${init?.method} ${pathname.replace("/spaces/home/git/", "")}${search}`;
    asked.push(init?.body ? [route, JSON.parse(String(init.body))] : [route]);
    // A route without an answer gets an empty object with status 200, so a test names just the
    // replies it cares about.
    const answer = (answers as Record<string, unknown>)[route] ?? {};
    // A Response is passed on as it is, which is how a test sets a failing status. Its body can be
    // read once, so it serves a single request.
    return answer instanceof Response ? answer : Response.json(answer);
  });
  // Observable, because the store closes itself through a reaction on currentSpaceId.
  const space = observable({ currentSpaceId: "home" });
  const runtime = testRuntime(
    {
      space,
      session: { user: { id: "anna", email: "" } },
      computer: { deviceComputerId: here },
      computerSettings: { displayComputers: have.map((id) => computers[id]) as never },
      db: {
        watchRows(_sql: string, _params: unknown, onRows: OnRows) {
          deliver = onRows;
          return () => {};
        },
      },
    },
    { auth: testAuth("token"), fetch: fetch as never },
  );
  onTestFinished(() => runtime.auth.clearToken());
  openConnectRepo(runtime);
  const form = runtime.drive.connectRepo as ConnectRepoStore;
  return {
    form,
    runtime,
    space,
    asked,
    // The rows stand for the whole result of the query: a synced credential that is left out
    // counts as deleted.
    sync: (...rows: SqlRow[]) => runInAction(() => deliver(rows)),
  };
}

test.each([
  ["https://code.test/acme/my-repo.git", "my-repo"],
  ["https://code.test/acme/my-repo?tab=readme#a/b", "my-repo"],
  ["git@code.test:team/tool.git", "tool"],
  ["git@code.test:tool.git", "tool"],
  ["https://code.test/acme/", "repo"],
])("%s is connected as the folder %s, and the form is over", async (address, path) => {
  const { form, runtime, asked } = openForm();
  form.setAuthMode("public");
  form.setDraftUrl(` ${address} `);
  await form.submit();
  // No computer was chosen: office is the sole usable one and is taken by itself. The absent
  // credentialId is undefined and so drops out of the JSON.
  const connection = { repoUrl: address, path, authMode: "public", checkoutComputerId: "office" };
  expect(asked).toEqual([["POST connect", connection]]);
  expect(runtime.drive.connectRepo).toBeNull();
});

test("what the service refuses stays in the form, until the user comes back or leaves the space", async () => {
  const refusal = Response.json({ error: "repository not found" }, { status: 409 });
  const { form, runtime, space } = openForm({ answers: { "POST connect": refusal } });
  form.setAuthMode("public");
  form.setDraftUrl("https://code.test/wrong");
  await form.submit();
  expect(form).toMatchObject({ error: "repository not found", isLoading: false });
  // Hiding leaves the store on the drive, so opening again finds the same one with its draft.
  // Leaving the space closes it, which removes it from the drive.
  form.hide();
  openConnectRepo(runtime);
  expect(runtime.drive.connectRepo).toMatchObject({
    draftUrl: "https://code.test/wrong",
    isOpen: true,
  });
  runInAction(() => {
    space.currentSpaceId = "work";
  });
  expect(runtime.drive.connectRepo).toBeNull();
});

// The wording depends on whether a credential was used. The one synced row is a git-pat, so the
// ssh-key case has no credential and gets the same text as the public one.
test.each([
  ["public", "fatal: could not read Username for 'https://code.test'", /is private/],
  ["pat", "fatal: Authentication failed for 'https://code.test/a/'", /credential can't read/],
  ["ssh-key", "git@code.test: Permission denied (publickey).", /is private/],
] as const)("by %s, %j is told in words that help", async (mode, error, told) => {
  const refusal = Response.json({ error }, { status: 409 });
  const { form, sync } = openForm({ answers: { "POST connect": refusal } });
  sync(row("a", "git-pat"));
  form.setAuthMode(mode);
  form.setDraftUrl("https://code.test/a");
  await form.submit();
  expect(form.error).toMatch(told);
});

// A single usable computer wins even when it isn't this device, as asleep does beside off. With
// two usable ones and no device id nothing is guessed, and the form can't be submitted.
test.each([
  [["office", "laptop", "off", "phone", "gone"], "laptop", "laptop"],
  [["office", "laptop"], null, undefined],
  [["off", "asleep"], null, "asleep"],
  [["off", "phone"], null, undefined],
])("of the computers %s, with %s as this device, %s has the checkout", (have, here, chosen) => {
  const { form } = openForm({ have, here });
  expect(form.checkoutComputer?.id).toBe(chosen);
  form.setAuthMode("public");
  form.setDraftUrl("https://code.test/a");
  expect(form.canSubmit).toBe(chosen !== undefined);
});

test("computers that can't take a checkout come last, and say why", () => {
  const { form } = openForm({ have: ["off", "phone", "office", "asleep", "gone"] });
  expect(
    form.checkoutComputers.map(({ label, disabledReason }) => [label, disabledReason]),
  ).toEqual([
    ["Asleep", undefined],
    ["Office", undefined],
    ["Alma", "This computer is offline and cannot be woken."],
    ["Phone", "Git repositories cannot be cloned to this computer."],
  ]);
});

test("each way to sign in has the first of its credentials, and another one when that is deleted", async () => {
  const { form, sync } = openForm();
  const [acme, pat, other] = [row("acme", "github-app"), row("a", "git-pat"), row("b", "git-pat")];
  sync(acme, pat, other);
  expect(form.credentialId).toBe("acme");
  form.setAuthMode("pat");
  expect(form.credentialId).toBe("a");
  // Dropping the row of the chosen credential moves the choice to the first one left, here b; with
  // none left it becomes null.
  sync(acme, other);
  expect(form.credentialId).toBe("b");
  sync(acme);
  expect(form.credentialId).toBeNull();
  // The fields for a new one stay in front of who is typing there.
  sync(acme, pat);
  // An empty choice is filled from new rows in github mode alone, so the returning token a is not
  // picked.
  expect(form.credentialId).toBeNull();
  form.setAuthMode("public");
  expect(form.credentialId).toBeNull();
});

test("a new token is chosen before its row comes, and its secret is forgotten", async () => {
  const { form, asked, sync } = openForm({ answers: { "POST credentials/pat": { id: "new" } } });
  sync(row("old", "git-pat"));
  form.setAuthMode("pat");
  form.pat.setVisible(true);
  form.pat.setName(" Work ");
  // The draft has no secret yet, so this call sends nothing; `asked` below holds one request for
  // two saves.
  await form.savePat();
  form.pat.setSecret(" ghp_1 ");
  // A blank username is trimmed to nothing and left out of the request.
  form.pat.setUsername(" ");
  await form.savePat();
  expect(asked).toEqual([["POST credentials/pat", { name: "Work", token: "ghp_1" }]]);
  expect(form.pat).toMatchObject({ visible: false, name: "", secret: "" });
  // These rows lack the new token, yet it stays listed and chosen: one added after saving isn't
  // taken for deleted before its row arrives.
  sync(row("old", "git-pat", { last_used_at: 1 }));
  expect(form.credentialId).toBe("new");
  expect(form.credentials.of("pat").map(({ name }) => name)).toEqual(["old", "Work"]);
});

// The draft is reset after a successful reply, so a failure leaves the secret there for another
// try.
test("a token that the service refuses stays in its fields", async () => {
  const refusal = Response.json({}, { status: 500 });
  const { form } = openForm({ answers: { "POST credentials/pat": refusal } });
  form.setAuthMode("pat");
  form.pat.setName("Work");
  form.pat.setSecret("ghp_1");
  await form.savePat();
  expect(form).toMatchObject({
    saveCredentialError: expect.stringContaining("HTTP 500"),
    pat: { secret: "ghp_1" },
  });
});

test("the chosen account's repositories are listed, and none of another account can be connected", async () => {
  const repos = [{ id: 1, fullName: "acme/notes", private: true, cloneUrl: "https://code.test/n" }];
  const answers = { "GET github/repos?credentialId=acme": { repos } };
  const { form, sync } = openForm({ answers });
  sync(row("acme", "github-app"), row("beta", "github-app"));
  await vi.waitFor(() => expect(form.githubRepos).toEqual(repos));
  form.setDraftUrl("https://code.test/n");
  form.setCredentialId("beta");
  // Checked without waiting: the switch clears the address, and the reaction empties the list and
  // starts loading before setCredentialId returns. The route of beta has no answer here, so its
  // list ends empty.
  expect(form).toMatchObject({ githubRepos: [], draftUrl: "", loadingRepos: true });
  await vi.waitFor(() => expect(form.loadingRepos).toBe(false));
  expect(form.githubRepos).toEqual([]);
});

test("an address is kept for the ways that take it", () => {
  const { form } = openForm();
  const steps = ["public", "pat", "local-path", "ssh-key"] as const;
  // Notes what each mode finds on arrival, then enters an address for the next. Only the step from
  // public to pat keeps it; going into or out of local-path clears it, as does leaving github at
  // the start.
  const kept = steps.map((mode) => {
    form.setAuthMode(mode);
    const before = form.draftUrl;
    form.setDraftUrl("https://code.test/a");
    return before;
  });
  expect(kept).toEqual(["", "https://code.test/a", "", ""]);
});

// The login in metadata wins over the one in fields. Without either it comes from the name minus
// its "GitHub: " prefix, unless nothing would remain; metadata that isn't JSON is tolerated.
test.each([
  [{ metadata: '{"accountLogin":"octo"}', fields: '{"accountLogin":"no"}' }, "octo"],
  [{ fields: '{"accountLogin":"octo"}' }, "octo"],
  [{ name: "GitHub: acme", metadata: "{}" }, "acme"],
  [{ name: "GitHub: ", metadata: "oops" }, "GitHub: "],
])("the installation %j has the login %j", (more, login) => {
  const { form, sync } = openForm();
  sync(row("a", "github-app", more));
  expect(form.credentials.of("github")[0]?.login).toBe(login);
});
