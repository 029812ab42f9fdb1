// @vitest-environment happy-dom
import { beforeEach, expect, test } from "vitest";
import { installDialogPlaces } from "../windows/dialog-places.ts";
import { installFullScreen } from "../windows/full-screen.ts";
import { installQuestionCards } from "../windows/question-card.ts";
import { installSignIn, type RequestingFrame, type SignIn } from "./sign-in.ts";

const site = { host: "wiki.example", port: 443 };

// Each test starts with an empty body, so no question of the one before is counted.
beforeEach(() => {
  document.body.replaceChildren();
  installFullScreen();
  installDialogPlaces();
  installQuestionCards();
  installSignIn();
});

const questions = () =>
  Array.from(document.querySelectorAll(".ask p"), ({ textContent }) => textContent);

/**
 * Fills the fields of the first question in order, then clicks the first button with that label. A
 * missing field or button is passed over, so a wrong label shows only in what the test expects
 * next.
 */
function answer(label: string, ...typed: string[]) {
  const inputs = document.querySelectorAll<HTMLInputElement>(".ask:first-of-type input");
  for (const [index, text] of typed.entries()) {
    const input = inputs[index];
    if (input) input.value = text;
  }
  const buttons = [...document.querySelectorAll<HTMLElement>(".ask button")];
  buttons.find(({ textContent }) => textContent === label)?.click();
}

/** A page, and what has become of its requests. */
function addPage({ partition = "persist:web", asksInPlace = true } = {}) {
  const { signIn } = globalThis as unknown as { signIn: SignIn };
  const requests = new EventTarget();
  // A plain element plays the frame, with just the partition and the source of request events
  // added.
  const frame = Object.assign(document.createElement("div"), {
    partition,
    request: { createWebRequestInterceptor: () => requests },
  }) as unknown as RequestingFrame;
  frame.toggleAttribute("asks-in-place", asksInPlace);
  document.body.append(frame);
  signIn.follow(frame);
  const ends: Record<string, string> = {};
  const tell = (name: string, id: string, type = "image", more = {}) => {
    const request = { id, type, url: `https://wiki.example/${id}` };
    const event = Object.assign(new Event(name, { cancelable: true }), { request, ...more });
    // `dispatchEvent` returns false when a listener has prevented the event, which counts as a
    // refusal here.
    if (!requests.dispatchEvent(event)) ends[id] = "refused";
  };
  const setCredentials =
    (id: string) => (given: Promise<object>, options: { signal: AbortSignal }) => {
      // The credentials come as a promise, so their end is noted a turn later, while an abort is
      // noted at once.
      given.then((credentials) => {
        ends[id] = Object.values(credentials).join();
      });
      options.signal.addEventListener("abort", () => {
        ends[id] = "refused";
      });
    };
  const ask = (id: string, { isProxy = false, realm = "Wiki", type = "image" } = {}) => {
    const auth = { challenger: site, isProxy, scheme: "basic", realm };
    tell("authrequired", id, type, { response: { auth }, setCredentials: setCredentials(id) });
  };
  // Tells that the document at this address has come, whether as a refusal or as the real page.
  const arrive = (id: string) => {
    const detail = `https://wiki.example/${id}`;
    frame.dispatchEvent(new CustomEvent("arrives", { detail }));
  };
  return {
    frame,
    arrive,
    ends,
    ask,
    fail: (id: string) => tell("erroroccurred", id),
    allow: () => signIn.allow(frame),
  };
}

test("all that waits for the same name and password is one question, and one answer is for all", async () => {
  // The first two share the partition "persist:web"; the third has one of its own.
  const [page, other, stranger] = [addPage(), addPage(), addPage({ partition: "incognito" })];
  for (const id of ["text", "picture"]) page.ask(id);
  expect(questions()).toEqual(["https://wiki.example asks you to sign in."]);
  other.ask("text");
  stranger.ask("text");
  answer("Sign in", "ada", "secret");
  // Lets the callbacks on the promised credentials run before `ends` is read.
  await Promise.resolve();
  expect(page.ends).toEqual({ text: "ada,secret", picture: "ada,secret" });
  // The second page got the answer without a question of its own. The one question left is that of
  // the other partition.
  expect([other.ends, stranger.ends, questions().length]).toEqual([{ text: "ada,secret" }, {}, 1]);

  // Asking again for what was just answered brings a new question instead of the old answer, which
  // makes two with the stranger's.
  page.ask("text");
  expect(questions()).toHaveLength(2);
});

test("a page whose user has declined asks for nothing more until they lead it elsewhere", () => {
  const page = addPage();
  page.ask("wiki");
  page.ask("board", { realm: "Board" });
  expect(questions()).toHaveLength(2);
  answer("Cancel");
  // This realm has had no question yet, but the refusal holds for the page as a whole.
  page.ask("again", { realm: "Another" });
  expect(page.ends).toEqual({ wiki: "refused", board: "refused", again: "refused" });
  expect(questions()).toEqual([]);
  page.allow();
  page.ask("wiki");
  expect(questions()).toHaveLength(1);
});

test("a document shows its refusal until the user has answered, and the question stays while it loads itself", async () => {
  const page = addPage();
  // Plays one load of a document: it asks unless it is let in, and arrives either way.
  const load = (id: string, isLetIn = false) => {
    if (!isLetIn) page.ask(id, { type: "main-frame" });
    page.arrive(id);
    return page.ends[id];
  };
  let reloads = 0;
  page.frame.addEventListener("signed-in", () => reloads++);
  // Each load is refused at once so that the document can show, yet all three share one question,
  // and nothing reloads before the answer.
  expect([load("wiki"), load("wiki"), load("other")]).toEqual(["refused", "refused", "refused"]);
  expect([questions().length, reloads]).toEqual([1, 0]);
  answer("Sign in", "ada", "wrong");
  expect(reloads).toBe(1);
  // The page has begun to load itself just before.
  page.ask("cancelled", { type: "main-frame" });
  // The typed answer was kept for this reload, so it is given without a new question, even though
  // another request came in between.
  page.ask("wiki", { type: "main-frame" });
  await Promise.resolve();
  expect([page.ends.wiki, questions()]).toEqual(["ada,wrong", []]);
  // The same address asks once more, so the name or password was wrong and the question returns.
  expect([load("wiki"), questions().length]).toEqual(["refused", 1]);
  // A document that arrives without having asked takes the open question away.
  load("elsewhere", true);
  expect(questions()).toEqual([]);
});

test("a question goes with the last request that waits for it, and is no refusal then", () => {
  const page = addPage();
  for (const id of ["a", "b"]) page.ask(id);
  // "b" still waits, so the question stays until that fails too.
  page.fail("a");
  expect(questions()).toHaveLength(1);
  page.fail("b");
  expect(questions()).toEqual([]);
  // Had the vanished question counted as declined, this request would be refused without one.
  page.ask("c");
  expect(questions()).toHaveLength(1);
});

test("what nobody would look for can't ask, but for a proxy, which is named", () => {
  // Without "asks-in-place" a request is refused and no question appears.
  const page = addPage({ asksInPlace: false });
  page.ask("embedded");
  expect([page.ends, questions()]).toEqual([{ embedded: "refused" }, []]);
  page.ask("text", { isProxy: true });
  expect(questions()).toEqual(["The proxy wiki.example:443 asks you to sign in."]);
});
