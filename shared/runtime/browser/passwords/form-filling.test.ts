/*
 * Checks how forms sent on web pages become offers to keep a login, and how kept logins get back
 * into forms. A test calls startFilling, which builds a device with fake panes and a fake page,
 * then plays the page's part by handing messages to the listeners that were collected. What comes
 * of them is read from prompts, list, the values the fake page was given, and the payloads that
 * the vault reveals. Offers arise asynchronously, so tests wait with until before they look, and
 * dismiss one offer before they wait for the next. The later tests add a stubbed window that
 * remembers offers, to follow them through reloads, other spaces and a change of user.
 */
import { observable, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import { until } from "#platform/sync-engine/testing.ts";
import { startConversation } from "../../../../tests/helpers/thread-device.ts";
import type { WindowOffers } from "../../../types/browser-bridge.ts";
import type { AutofillFieldType, SecretValues } from "../../../types/secret.ts";
import { vaultOf } from "../../control/vault/vault-store.ts";
import { type Membership, membersOf } from "../../session/members/space-members.ts";
import { replaceMembers } from "../../testing.ts";
import { packTab, unpackTab } from "../../workspace/windows/tab-luggage.ts";
import type { FillRequest, SentForm } from "../page-scripts/watch-fields.ts";
import type { WebPagesStore } from "../pages/web-pages-store.ts";
import type { BrowserTab } from "../tab/browser-tab.ts";
import { FormFilling } from "./form-filling.ts";
import { PasswordFillStore } from "./password-fill-store.ts";
import { autofillOverlayProps } from "./save-prompt.ts";
import type { SentEntry } from "./sent-entry.ts";
import { type Site, siteOf } from "./site-of.ts";

/**
 * Goes into each message ahead of its own payload, so a form that brings a url of its own replaces
 * this one.
 */
const place = { document: "d", url: "https://shop.test/sign-in" };

/** A window with two web pages, of which the first shows. Their forms go once they are sent. */
async function startFilling() {
  const { openDevice } = await startConversation();
  // Observable, so that whatever derives from the panes is worked out anew when show switches
  // tabs.
  const shown = observable.box("a");
  const tabs = () => [{ type: "browser", id: shown.get(), browserTabId: shown.get() }];
  const panes = {
    get all() {
      return tabs().map((activeTab) => ({ activeTab }));
    },
    get shownPageTabs() {
      return tabs();
    },
    isTabShown: () => true,
    getTabStoreByTabId: () => null,
  };
  const agentTabs = new Set<string>();
  // Looks into the set at each call, so a test can hand a tab to the agent and take it back
  // midway.
  const lifecycle = { isUsedByAgent: (id: string) => agentTabs.has(id) };
  const device = await openDevice({ panes, tabs: { lifecycle } } as object);
  const { runtime } = device;
  const browser = runtime.browser as WebPagesStore;
  // The value of incognito has to be exactly false for "a" and "b": FillPreferences.mayKeep takes
  // a page for private when it says anything else, and also when its tab isn't in viewTabs.
  for (const id of ["a", "b", "private"])
    browser.pageOf(id, { url: place.url, incognito: id === "private" }).update({ isLive: true });
  const filled: FillRequest["values"][] = [];
  const pageFields = {
    look: () => ({ ...place, isSeen: false }),
    // The new length after a push is at least 1, so this records the values and answers true in
    // one expression.
    fill: ({ values }: FillRequest) => filled.push(values) > 0,
  };
  // The script runs as an expression in a function whose parameter is called globalThis, which
  // hides the real one. It thus finds the fake pageFields, while scripts that don't mention them
  // get null.
  browser.executeJS = async (_, script) =>
    script.includes("globalThis.pageFields?.")
      ? new Function("globalThis", `return ${script}`)({ pageFields })
      : null;
  const listeners: Parameters<typeof browser.subscribeToAllTabMessages>[0][] = [];
  // Has to happen before FormFilling is made, or its subscription would miss the list. The
  // function handed back removes nothing, so listeners stay in the list after a close.
  replaceMembers(browser, {
    subscribeToAllTabMessages: (listener: (typeof listeners)[0]) => {
      listeners.push(listener);
      return () => {};
    },
  });
  const filling = new FormFilling(runtime);
  onTestFinished(() => {
    filling.close();
    runtime.vault.close();
  });
  const { list, prompts } = filling;
  const vault = vaultOf(runtime);
  const tell = (browserTabId: string, type: string, payload: object) => {
    const told = { ...place, ...payload };
    for (const hear of listeners)
      hear({ browserTabId, message: { __tovane_tab_msg__: true, type, payload: told } });
  };
  return {
    ...{ agentTabs, device, filled, filling, list, prompts, runtime, vault },
    show: (id: string) => runInAction(() => shown.set(id)),
    // Values are those of a form that the user sent in the tab "a", unless a test says otherwise.
    send: (values: FillRequest["values"], id = "a", isOfUser = true) =>
      tell(id, "formSent", { values, isOfUser }),
    // The form is spread last, so it can take back isOfUser or bring its own url.
    sendForm: (form: Partial<SentForm>) => tell("a", "formSent", { isOfUser: true, ...form }),
    // A field that asks alone stands for a form with just that one type. A longer list tells which
    // other fields could be filled along with it.
    ask: (type: AutofillFieldType, types = [type], id = "a") =>
      tell(id, "fieldAsks", { type, types, newPassword: null, pageWidth: 800, place: {} }),
    payloadOf: (id: string) => vault.api.reveal(id),
    // Puts a login straight into the vault, without an offer, and gives its id. Each key of the
    // payload must be in the table below, for its field would have no type otherwise. The name is
    // the same for all, which is why an offer to change one reads "Update Shop?".
    async keep(payload: SecretValues) {
      const types = {
        url: "url",
        username: "username",
        password: "password",
        name: "name",
        note: "note",
      };
      const fields = Object.keys(payload).map((key) => {
        const type = types[key as keyof typeof types] as AutofillFieldType;
        return { key, source: "payload" as const, type };
      });
      const name = "Shop";
      return (await vault.api.create({ type: "login", name, payload, fields })).id;
    },
  };
}

test("what was sent is kept once, and a new password changes nothing else of its login", async () => {
  const { keep, payloadOf, prompts, runtime, send, vault } = await startFilling();
  // The card number is sent along to show that it stays out: the payload compared below has the
  // address, the name and the password and nothing more.
  send({ username: "ada", password: "one", "cc-number": "4242" });
  await until(() => prompts.active !== null);
  expect(prompts.active?.title).toBe("Save password for shop.test?");
  expect(prompts.active?.sharedWith).toBeNull();
  // The members come after the offer was made, so the text about sharing has to be worked out when
  // it is read and not when the form was sent.
  const members = [{ id: "1" }, { id: "2" }] as Membership[];
  replaceMembers(membersOf(runtime), { members });
  expect(autofillOverlayProps(prompts.active)?.sharedWith).toContain("can use and read these");
  await prompts.confirmSave();
  expect(prompts.active).toBeNull();
  await until(() => vault.secrets.length > 0);
  const kept = { url: "https://shop.test", username: "ada", password: "one" };
  expect(await payloadOf(vault.secrets[0]?.id ?? "")).toEqual(kept);

  const other = { url: "https://shop.test", username: "ben", password: "old", note: "My cat" };
  const id = await keep(other);
  // The form with the new password names nobody, so the name has to come from an earlier one.
  // Ada's login in between is already kept as it is and must neither make an offer nor take the
  // place of ben, who was named last.
  send({ username: "ben" });
  send({ username: "ada", password: "one" });
  send({ username: "ben" });
  send({ password: "old", "new-password": "new" });
  await until(() => prompts.active !== null);
  expect(prompts.active).toMatchObject({ title: "Update Shop?", identifier: "ben" });
  await prompts.confirmSave();
  // An exact comparison: the note and the address survive, and the replaced password moves to
  // earlier_password instead of being lost.
  expect(await payloadOf(id)).toEqual({
    ...other,
    password: "new",
    earlier_password: "old",
  });
});

test("an offer replaces a password by itself only where that one no longer signs in", async () => {
  const { keep, prompts, sendForm } = await startFilling();
  const [shop, www] = ["https://shop.test", "https://www.post.test"];
  const ada = await keep({ url: shop, username: "ada", password: "one" });
  const ben = await keep({ url: shop, username: "ben", password: "two" });
  const post = await keep({ url: www, username: "ada", password: "three" });
  const postForm = "https://post.test/new";
  // The id is that of the login an offer would replace, or null where it would make a new one. The
  // cases build on each other: "the site wants a new one" names nobody and finds ada through the
  // first case, so their order matters.
  const cases: [what: string, form: Partial<SentForm>, id: string | null][] = [
    ["its user signs in", { values: { username: "ada", password: "new" } }, ada],
    ["a code is asked for then", { values: { password: "123456" } }, null],
    ["the site wants a new one", { values: { "new-password": "new" } }, ada],
    [
      "somebody of that name signs in to another host",
      { url: "https://git.shop.test", values: { username: "ada", password: "new" } },
      null,
    ],
    ["the form had the old one", { values: { password: "two", "new-password": "new" } }, ben],
    ["a stranger is new", { values: { username: "eve", "new-password": "new" } }, null],
    ["a certificate is opened", { url: postForm, values: { password: "new" } }, null],
    ["it was forgotten", { url: postForm, values: { "new-password": "new" } }, post],
  ];
  // Dismissing each offer makes prompts.active null again; without that, the next wait would end
  // at once with the offer of the case before.
  for (const [what, form, id] of cases) {
    sendForm(form);
    await until(() => prompts.active !== null);
    // The description is compared too, so that a failure tells which case it was.
    expect([what, prompts.active?.candidateId]).toEqual([what, id]);
    prompts.dismissUi();
  }

  // An import has brought another one of hers.
  await keep({ url: shop, username: "ada", password: "four" });
  const site = siteOf(shop) as Site;
  // Calls offer directly because its promise can be awaited. Nothing is expected to appear, and
  // after a sent form there would be no moment at which to check that.
  const login = { site, origin: shop, kind: "login", isChange: false, identifier: "ada" } as const;
  // Ada now has two logins here, with "one" and with "four". Either password is already kept, so
  // neither may lead to an offer, whichever login is found first.
  for (const password of ["one", "four"]) {
    await prompts.offer("a", { ...login, values: { username: "ada", password } });
    expect(prompts.active).toBeNull();
  }
});

test("a password that several people were given is replaced only for whom it changes", async () => {
  const { keep, payloadOf, prompts, send, sendForm, vault } = await startFilling();
  const anna = { url: "https://shop.test", username: "anna", password: "first" };
  const annasId = await keep(anna);
  // Sends two changes in a row and waits for the password of the second. Waiting for just any
  // offer could end with the one for "short", which the site is supposed to have refused.
  const change = async (password: string, values: SentForm["values"] = {}) => {
    // The site refuses one that is too short.
    sendForm({ values: { ...values, password: "first", "new-password": "short" } });
    sendForm({ values: { ...values, password: "first", "new-password": password } });
    await until(() => prompts.active?.entry.values.password === password);
    return prompts.active;
  };
  // Ben signs in with the password that anna's login holds as well. From here on an equal password
  // doesn't prove that a login is his.
  send({ username: "ben", password: "first" });
  await until(() => prompts.active !== null);
  // A form for a change may call its user something else.
  const offered = await change("own", { username: "Mr Ben" });
  // "Mr Ben" belongs to no kept login, so the name from the sign-in stands. Anna's login has the
  // old password but not his name, hence no candidate, and saving makes a second secret while hers
  // stays as it was.
  expect(offered).toMatchObject({ candidateId: null, identifier: "ben" });
  await prompts.confirmSave();
  await until(() => vault.secrets.length === 2);
  expect(await payloadOf(annasId)).toEqual(anna);
  const bensId = vault.secrets.find(({ id }) => id !== annasId)?.id ?? "";
  expect(await payloadOf(bensId)).toMatchObject({ username: "ben", password: "own" });

  const cleosId = await keep({ ...anna, username: "cleo" });
  send({ username: "cleo", password: "first" });
  expect(await change("new")).toMatchObject({ candidateId: cleosId });
  prompts.dismissUi();
  // Here the form's own name wins over cleo, who signed in last: anna does have a login with the
  // password "first". The offer before was dismissed, so cleo's login still has that password too.
  expect(await change("newer", { username: "anna" })).toMatchObject({ candidateId: annasId });
  prompts.dismissUi();
  // That of a login without a name can be hers.
  const post = { url: "https://post.test", password: "first" };
  // This login has no username that could speak against dora, so the matching password is enough
  // to propose it.
  const namelessId = await keep(post);
  const values = { password: "first", "new-password": "newest" };
  sendForm({ url: post.url, values: { username: "dora", password: "first" } });
  sendForm({ url: post.url, values });
  await until(() => prompts.active !== null);
  expect(prompts.active).toMatchObject({ candidateId: namelessId, identifier: "dora" });
  prompts.dismissUi();
  // Many employers have their applicants sign in at one domain.
  const [one, two] = ["https://one.jobs.test", "https://two.jobs.test"];
  const atOne = await keep({ url: one, username: "ben", password: "first" });
  await keep({ url: two, username: "anna", password: "first" });
  sendForm({ url: one, values: { username: "ben", password: "first" } });
  sendForm({ url: two, values: { username: "anna", password: "first" } });
  // The last sign-in was anna's, at the other host. The form at the first host must still go to
  // ben, so names have to be told apart by host and not just by domain.
  sendForm({ url: one, values });
  await until(() => prompts.active !== null);
  expect(prompts.active).toMatchObject({ candidateId: atOne, identifier: "ben" });
  prompts.dismissUi();
  // After a reload nobody knows who is signed in.
  const site = siteOf(place.url) as Site;
  const login = { site, origin: anna.url, kind: "login", isChange: true } as const;
  // With no name given, "first" fits both anna's and cleo's login at this point, since their
  // changes were dismissed. An offer that can't tell which is meant proposes neither.
  await prompts.offer("a", { ...login, oldPassword: "first", values: { password: "next" } });
  expect(prompts.active).toMatchObject({ candidateId: null });
});

test("a name that was given first counts until its password has worked", async () => {
  const { prompts, sendForm } = await startFilling();
  // Mimics sign-ins that ask for the name on an earlier step: the typed name comes with the first
  // of two messages, and the second has the password alone.
  const sendPassword = (password: string, passwordField = "key", typedName?: string) => {
    // The press tells of a form, and then the form itself.
    sendForm({ typedName, passwordField, values: { password } });
    sendForm({ passwordField, values: { password } });
  };
  const nameOffered = async () => {
    await until(() => prompts.active !== null);
    const { identifier } = prompts.active ?? {};
    prompts.dismissUi();
    return identifier;
  };
  // The wrong password must not use up the name: ada was typed with "wrong", and the offer after
  // "right" still has to carry her name.
  sendPassword("wrong", "key", "ada");
  sendPassword("right");
  expect(await nameOffered()).toBe("ada");
  // Her name has served its offer, so a later password in the same field is nobody's.
  sendPassword("123456");
  expect(await nameOffered()).toBeUndefined();
  // The site asks for a code before anything tells that the password was right.
  sendPassword("right", "key", "ben");
  // The field is another one this time, which marks the value as a code and not as ben's password.
  sendPassword("654321", "code");
  expect(await nameOffered()).toBeUndefined();
});

test("a suggested password is offered until somebody answers", async () => {
  const { ask, filling, list, prompts, runtime, sendForm, show } = await startFilling();
  const sent = { isSuggested: true, values: { username: "ada", "new-password": "made up" } };
  const browser = runtime.browser as WebPagesStore;
  // The form stays, as in many settings.
  browser.executeJS = async () => ({ ...place, isSeen: true, isError: false });
  // The user didn't send this form, yet an offer comes of it because the password was suggested.
  // Nobody but the page has seen it, so losing it would lock the user out.
  sendForm({ ...sent, isOfUser: false });
  await until(() => prompts.has("a"));
  prompts.passOver("a", "https://mail.test");
  // With its tab gone, the offer has tabId null and shows in whichever tab is open, here "b".
  runInAction(() => browser.viewTabs.delete("a"));
  show("b");
  expect(prompts.active).toMatchObject({ tabId: null, identifier: "ada" });
  prompts.dismissUi();
  expect(prompts.active).toBeNull();

  // Nobody could keep one there.
  ask("new-password", ["new-password"], "private");
  // Waits a fixed time, as there is no event to wait for when nothing should happen.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(list.shown).toBeNull();
  // The cleanup of startFilling closes it once more, so a second close must do no harm.
  filling.close();
});

test("a suggested password outlasts a window that closes at once", async () => {
  const { prompts, runtime, sendForm, show } = await startFilling();
  sendForm({ isSuggested: true, values: { username: "ada", "new-password": "made up" } });
  // Nothing is awaited since the form was sent, so the tab vanishes while the offer is still in
  // the making.
  runInAction(() => runtime.browser.viewTabs.delete("a"));
  show("b");
  await until(() => prompts.active !== null);
  expect(prompts.active?.tabId).toBeNull();
});

test("a suggested password that was refused is offered once more when the site has taken it", async () => {
  const { prompts, sendForm } = await startFilling();
  sendForm({ isSuggested: true, values: { username: "ada", "new-password": "made up" } });
  await until(() => prompts.active !== null);
  prompts.dismissUi();
  expect(prompts.active).toBeNull();
  // No other form is sent after the refusal. The second offer has to come by itself, as the fake
  // page reports that the form is gone.
  await until(() => prompts.active !== null);
});

test("an offer that can't be kept says why, and waits in its own tab", async () => {
  const { device, keep, payloadOf, prompts, send, show } = await startFilling();
  const kept = { url: "https://shop.test", username: "ada", password: "old", note: "My cat" };
  const id = await keep(kept);
  send({ username: "ada", password: "new" });
  await until(() => prompts.active !== null);
  // Reads of spaces fail with 503, while undefined lets other requests through. The offer must
  // outlive the failure with saving false again and an error to show, so that it can be confirmed
  // later.
  device.intercept.mockImplementation((route) =>
    route.startsWith("GET /spaces") ? new Response(null, { status: 503 }) : undefined,
  );
  // Whatever can't be read would be lost with a write.
  await prompts.confirmSave();
  expect(prompts.active).toMatchObject({ saving: false, error: expect.stringMatching(/\w/) });

  // Both tabs hold an offer at once. The active one follows the tab that shows, and ben's doesn't
  // push ada's aside.
  send({ username: "ben", password: "other" }, "b");
  await until(() => prompts.has("b"));
  expect(prompts.active?.identifier).toBe("ada");
  show("b");
  expect(prompts.active?.identifier).toBe("ben");

  show("a");
  device.intercept.mockReset();
  // The same offer is confirmed again without a new form, which proves that the failed attempt
  // lost nothing of it.
  await prompts.confirmSave();
  expect([prompts.active, await payloadOf(id)]).toEqual([
    null,
    { ...kept, password: "new", earlier_password: "old" },
  ]);
});

test("an offer stays on the pages of its site, until the user goes on without it", async () => {
  const { agentTabs, prompts, runtime, send } = await startFilling();
  const page = (runtime.browser as WebPagesStore).pageOf("a", {});
  // Raises the generation with each call, so that every arrival counts as a new navigation.
  // isByItself is set anew each time and so doesn't linger from the call before.
  const arriveAt = (url: string, isByItself = false) =>
    page.update({ url, isByItself, navigationGeneration: page.navigationGeneration + 1 });
  const offer = async () => {
    send({ username: "ada", password: "one" });
    await until(() => prompts.has("a"));
  };
  // Three arrivals leave the offer alone: another host of the same site, a page that came by
  // itself, and one that the agent opened. The user's own step to mail.test ends it.
  await offer();
  arriveAt("https://my.shop.test/welcome");
  arriveAt("https://mail.test/back-to-shop", true);
  agentTabs.add("a");
  arriveAt("https://trains.test");
  agentTabs.clear();
  expect(prompts.has("a")).toBe(true);
  arriveAt("https://mail.test");
  expect(prompts.has("a")).toBe(false);

  await offer();
  prompts.passOver("b");
  expect(prompts.has("a")).toBe(true);
  prompts.passOver("a");
  expect(prompts.has("a")).toBe(false);
});

test("of the addresses that somebody enters one after the other, the last is offered", async () => {
  const { prompts, send } = await startFilling();
  for (const name of ["Ann", "Ben"]) {
    send({ name, street: "1 Main St" });
    // Looks through all offers and not just the active one, so Ben's form is sent after Ann's
    // offer exists. Dismissing Ben's must then not bring hers back.
    await until(() => prompts.all.some(({ entry }) => entry.identifier === name));
  }
  expect(prompts.active?.identifier).toBe("Ben");
  prompts.dismissUi();
  expect(prompts.active).toBeNull();
});

test("an offer goes along with its tab to another window", async () => {
  const [source, target] = [await startFilling(), await startFilling()];
  source.send({ username: "ada", password: "one" });
  await until(() => source.prompts.active !== null);
  const tab = { type: "browser", browserTabId: "a" } as BrowserTab;
  source.runtime.passwordFill = { filling: source.filling } as PasswordFillStore;
  // A clone stands in for the way between two windows: structuredClone throws on functions, so the
  // luggage has to be plain data.
  const luggage = structuredClone(await packTab(source.runtime, tab));
  target.runtime.passwordFill = new PasswordFillStore(target.runtime);
  onTestFinished(() => target.runtime.passwordFill.close());
  unpackTab(target.runtime, tab, luggage);
  await until(() => target.runtime.passwordFill.filling?.prompts.active?.identifier === "ada");
});

/** What the desktop program knows of a window's offers. */
function openWindow(): { kept: WindowOffers | null } {
  const window: { kept: WindowOffers | null } = { kept: null };
  const bridge = {
    setOffers(offers: WindowOffers) {
      // Keeps a copy, so that later changes to the offers in the client don't show up here unless
      // they are told.
      window.kept = structuredClone(offers);
    },
    getOffers: async () => window.kept,
  };
  // Code such as FillPreferences.init calls addEventListener as soon as there is a window, and
  // would throw if the stub lacked it.
  const listeners = { addEventListener() {}, removeEventListener() {} };
  vi.stubGlobal("window", { tovane: { browser: bridge }, ...listeners });
  onTestFinished(() => void vi.unstubAllGlobals());
  return window;
}

test("an offer is there again after a reload of the client, for its user alone", async () => {
  const { runtime, send } = await startFilling();
  const window = openWindow();
  // Makes a further FormFilling on the same runtime, as a reloaded client would. The earlier ones
  // stay open until the test ends, and what a new one knows of old offers comes from the window.
  const openPage = () => {
    const filling = new FormFilling(runtime);
    onTestFinished(() => filling.close());
    return filling.prompts;
  };
  openPage();
  send({ username: "ada", password: "one" });
  await until(() => window.kept?.offers.length === 1);
  const next = openPage();
  await until(() => next.active?.identifier === "ada");
  next.dismissUi();
  expect(window.kept).toMatchObject({ offers: [] });

  // Its tab has closed, and it is for the vault of another space.
  const site = siteOf(place.url);
  const entry = { site, origin: place.url, kind: "login", values: {}, spaceId: "other" };
  // The user is right but the space isn't, so the offer is taken over and waits, without becoming
  // active.
  window.kept = { userId: `${runtime.session.user?.id}`, offers: [{ tabId: null, entry }] };
  const third = openPage();
  await until(() => third.has(null));
  expect(third.active).toBeNull();

  window.kept = { userId: "another", offers: [{ tabId: "a", entry: {} }] };
  const last = openPage();
  // The new client putting its own user in place of the other shows that it has dealt with what
  // was kept, so the missing offer below isn't just a late one.
  await until(() => window.kept?.userId === runtime.session.user?.id);
  expect(last.active).toBeNull();
});

test("a suggested password outlasts a space where nothing is filled in, and no log-out", async () => {
  const { prompts, runtime, send, sendForm, show } = await startFilling();
  const window = openWindow();
  const { passwordFill, session } = runtime;
  passwordFill.init();
  onTestFinished(() => passwordFill.close());
  const offered = () => passwordFill.filling?.prompts.active;
  await until(() => window.kept !== null);
  // One typed and one suggested password go in. After switching off and on with all tabs gone,
  // just the suggested one is left: its user can't know it by heart, whereas ben knows what he
  // typed.
  send({ username: "ben", password: "typed" }, "b");
  sendForm({ isSuggested: true, values: { username: "ada", "new-password": "made up" } });
  await until(() => window.kept?.offers.length === 2);
  passwordFill.toggleEnabled();
  expect(passwordFill.filling).toBeNull();
  runInAction(() => runtime.browser.viewTabs.clear());
  show("b");
  passwordFill.toggleEnabled();
  await until(() => offered()?.identifier === "ada");
  expect(window.kept?.offers).toHaveLength(1);

  const entry = window.kept?.offers[0]?.entry as SentEntry;
  prompts.forget();
  // Left unawaited on purpose: the user changes while the offer is being prepared, and it must not
  // appear for the next one.
  const offering = prompts.offer(null, entry);
  replaceMembers(session, { user: { id: "next" } });
  await offering;
  expect(prompts.active).toBeNull();
});

test("a site that shall never ask does not, unless that is undone", async () => {
  const { prompts, runtime, send } = await startFilling();
  const login = { username: "ada", password: "one" };
  // A form that the user didn't send makes no offer, so the one in "b" has to be ben's.
  send(login, "b", false);
  send({ username: "ben", password: "two" }, "b");
  send(login);
  await until(() => prompts.active !== null && prompts.has("b"));
  prompts.addNeverSaveCurrentOrigin();
  send(login);
  send(login, "private");
  await new Promise((resolve) => setTimeout(resolve, 1000));
  expect([prompts.active, prompts.has("private"), prompts.has("b")]).toEqual([null, false, false]);
  // Undoing brings back the offer that was active, and lifts the ban, as the same login can be
  // offered anew afterwards.
  runtime.toast.messages[0]?.onUndo?.();
  expect(prompts.active?.identifier).toBe("ada");
  prompts.dismissUi();
  send(login);
  await until(() => prompts.active !== null);
});

test("a login leaves the vault for a form once it is chosen in a list that was seen", async () => {
  const { agentTabs, ask, device, filled, filling, keep, list } = await startFilling();
  const now = vi.spyOn(Date, "now");
  onTestFinished(() => now.mockRestore());
  await keep({ url: "https://shop.test", username: "ada", password: "one", note: "My cat" });
  const types: AutofillFieldType[] = ["username", "password"];
  // Nobody sees the one, and the agent uses the other.
  ask("username", types, "b");
  agentTabs.add("a");
  ask("username", types);
  agentTabs.clear();
  const asked = () => device.requests.filter((route) => route.startsWith("GET /spaces/")).length;
  // Neither field leads to a request, so the service isn't even asked which logins there are.
  expect(asked()).toBe(0);

  ask("username", types);
  await until(() => list.shown !== null);
  expect(list.shown?.matches).toMatchObject([{ name: "Shop", identifier: "ada" }]);
  const press = () => list.chooseAt(0);
  // A press before the list was seen does nothing, and neither does one 400 ms after. At 600 ms it
  // counts, so the waiting time lies between the two.
  await press();
  const seenAt = Date.now();
  list.noteSeen();
  now.mockReturnValue(seenAt + 400);
  await press();
  // The one request is for the list. No password has been fetched for the presses that came too
  // early.
  expect([filled, asked()]).toEqual([[], 1]);
  now.mockReturnValue(seenAt + 600);
  await press();
  // The note stays behind, since the form has fields for a name and a password alone.
  expect([filled, list.shown]).toEqual([[{ username: "ada", password: "one" }], null]);

  ask("username", types);
  await until(() => list.shown !== null);
  filling.lock();
  expect(list.shown).toBeNull();
});

test("a login that is chosen for a name gives no password along with it", async () => {
  const { ask, filled, keep, list } = await startFilling();
  const now = vi.spyOn(Date, "now");
  onTestFinished(() => now.mockRestore());
  await keep({ url: "https://shop.test", username: "ada", password: "one", name: "Ada Berg" });
  ask("name", ["name", "username", "password", "otp"]);
  await until(() => list.shown !== null);
  list.noteSeen();
  // The time is worked out before the clock is replaced, so it lies 600 ms past the real one and
  // the choice counts.
  now.mockReturnValue(Date.now() + 600);
  await list.chooseAt(0);
  // The form has a password field too, but the user chose for the field "name", so the password is
  // held back.
  expect(filled).toEqual([{ name: "Ada Berg", username: "ada" }]);
});

test("a key that finds the list closed still reaches the page", async () => {
  const { list, runtime } = await startFilling();
  const pressKey = vi.spyOn(runtime.browser, "pressKey");
  list.pressKey("a", "Enter");
  expect(pressKey).toHaveBeenCalledWith("a", "Enter");
});

test("what was offered without the service changes the login that there was", async () => {
  const { device, keep, payloadOf, prompts, send, vault } = await startFilling();
  const kept = { url: "https://shop.test", username: "ada", password: "old", note: "My cat" };
  const id = await keep(kept);
  // The vault has to know of the login before the service fails, as the count at the end relies on
  // it.
  await until(() => vault.secrets.length === 1);
  device.intercept.mockImplementation((route) =>
    route.startsWith("GET /spaces") ? new Response(null, { status: 503 }) : undefined,
  );
  send({ username: "ada", password: "new" });
  await until(() => prompts.active !== null);
  // The offer can't look up ada's login now and speaks of a new one. Once the service answers
  // again, saving has to find hers and change it, or there would be two.
  expect(prompts.active?.title).toBe("Save password for shop.test?");
  device.intercept.mockReset();
  await prompts.confirmSave();
  expect([prompts.active, await payloadOf(id)]).toEqual([
    null,
    { ...kept, password: "new", earlier_password: "old" },
  ]);
  expect(vault.secrets).toHaveLength(1);
});
