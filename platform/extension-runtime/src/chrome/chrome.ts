/*
 * Builds the `chrome` object of one context out of proxies that make their members when these are
 * first read. An ordinary member becomes a function that sends its path and values over the link,
 * while names like `onUpdated` become events and capitalised ones constants. What needs work on
 * this side, such as ports, messages in the user's language or drawn icons, is written out in
 * `own` and goes first. In the other direction `link.receiveOther` hands incoming words to the
 * same events and ports.
 */
import type { ContextWord, ExtensionInfo, PortTarget, RuntimeWord } from "../protocol.ts";
import { constantOf } from "./constants.ts";
import { type Drawing, pictureOf } from "./drawing.ts";
import { ChromeEvent } from "./events.ts";
import { localMessage } from "./i18n.ts";
import type { RuntimeLink } from "./link.ts";
import { saveFile } from "./own-files.ts";
import { Ports } from "./ports.ts";

type Members = Record<string, unknown>;
type Callback = (value?: unknown) => void;

/** By these an extension knows another browser, or an older kind of this one. */
const elsewhere = ["runtime.getBrowserInfo", "tabs.executeScript", "tabs.insertCSS"];

/** Makes the `chrome` of one context. What it doesn't know itself, the runtime is asked. */
export function createChrome(link: RuntimeLink, info: ExtensionInfo): Members {
  // One event for each name, so that a listener added through `chrome` is found when the runtime's
  // word arrives.
  const events = new Map<string, ChromeEvent>();
  let lastError: { message: string } | undefined;

  // `lastError` can be read only while `run` is running. It is cleared even if the callback
  // throws, so no later callback sees an old error.
  const withError = (message: string | undefined, run: () => void) => {
    lastError = message === undefined ? undefined : { message };
    try {
      run();
    } finally {
      lastError = undefined;
    }
  };
  const ports = new Ports(link, withError);

  const eventOf = (name: string) => {
    const known = events.get(name);
    if (known) return known;
    const event = new ChromeEvent(link, name);
    const hasRules = name.startsWith("declarativeContent.");
    for (const method of hasRules ? ["addRules", "removeRules", "getRules"] : []) {
      const ask = (...values: unknown[]) => call(`${name}.${method}`, values);
      Object.assign(event, { [method]: ask });
    }
    events.set(name, event);
    return event;
  };

  /** Answers by a promise, or by the function that is given last. */
  const call = (type: string, values: unknown[]) => {
    // A copy, since taking off the callback would otherwise change the caller's array.
    const given = [...values];
    const callback = typeof given.at(-1) === "function" ? (given.pop() as Callback) : null;
    const isFile = type === "downloads.download";
    const answer = isFile ? saveFile(link, given) : link.call(type, given);
    if (!callback) return answer;
    // Both handlers go into one `then`, so an exception from the callback is not taken for a
    // failed call, which would run it a second time.
    answer.then(
      (value) => withError(undefined, () => callback(value)),
      ({ message }: Error) => withError(message, () => callback()),
    );
    return undefined;
  };

  /** Any member of a namespace is there: extensions look at many that they never use. */
  const membersOf = (path: string, own?: Members): object =>
    withMembers(path, own ?? {}, own ? {} : (...values: unknown[]) => call(path, values));
  const withMembers = (path: string, own: Members, target: object): object =>
    new Proxy(target, {
      // The order matters: own members, what the target has, then the name's form.
      // `chrome.storage.local.get` finds `local` among the own members, then makes `get` as a
      // function that calls "storage.local.get".
      get(_, name) {
        // A promise would be asked for the first of them, and what is written as JSON for the second.
        if (typeof name === "symbol" || name === "then" || name === "toJSON") return undefined;
        if (Object.hasOwn(own, name)) {
          return Object.getOwnPropertyDescriptor(own, name)?.get?.() ?? own[name];
        }
        // Such as `bind`.
        if (name in target) return Reflect.get(target, name);
        const memberPath = `${path}.${name}`;
        if (elsewhere.includes(memberPath)) return undefined;
        if (/^on[A-Z]/.test(name)) return eventOf(memberPath);
        if (/^[A-Z]/.test(name)) return constantOf(memberPath);
        // Kept, so that each read gives the same function and what an extension sets on it stays.
        own[name] = membersOf(memberPath);
        return own[name];
      },
      has: (_, name) =>
        typeof name === "string" && name !== "then" && !elsewhere.includes(`${path}.${name}`),
      set(_, name, value) {
        // Own members are looked up first, so a value that an extension assigns takes the place of
        // the built-in member.
        own[String(name)] = value;
        return true;
      },
    });

  const getURL = (path: string) => new URL(path, info.baseUrl).href;
  const connect = (target: Partial<PortTarget>, name = "") => ports.connect({ name, ...target });
  const areas = ["local", "sync", "session", "managed"];
  const own: Record<string, Members> = {
    storage: Object.fromEntries(areas.map((area) => [area, membersOf(`storage.${area}`, {})])),
    runtime: {
      id: info.id,
      getURL,
      // A copy for each caller, so that changes to it don't reach `info`.
      getManifest: () => structuredClone(info.manifest),
      get lastError() {
        return lastError;
      },
      connect: (...values: [(string | { name?: string })?, { name?: string }?]) => {
        const [first, second] = values;
        if (typeof first === "string") return connect({ extensionId: first }, second?.name);
        return connect({}, first?.name);
      },
      connectNative: (application: string) => connect({ application }),
    },
    extension: { getURL, inIncognitoContext: false },
    i18n: {
      getMessage: (name: string, values?: unknown) => localMessage(info, name, values),
      getUILanguage: () => info.language,
    },
    scripting: {
      executeScript: ({ func, ...injection }: { func?: unknown }, ...rest: unknown[]) =>
        call("scripting.executeScript", [{ ...injection, func: func && String(func) }, ...rest]),
    },
    action: {
      // The drawing is turned into an address before the call. The callback is added only if there
      // is one, because `call` looks for a function in the last place.
      setIcon: async ({ imageData, ...details }: { imageData?: Drawing }, callback?: Callback) => {
        const picture = imageData && (await pictureOf(imageData));
        return call("action.setIcon", [{ ...details, picture }, ...(callback ? [callback] : [])]);
      },
    },
    contextMenus: {
      // It answers the item's id at once.
      create: ({ id = crypto.randomUUID(), ...item }: { id?: string }, callback = () => {}) => {
        // The empty default callback also takes up a failure, which would otherwise be a rejected
        // promise that nobody holds.
        call("contextMenus.create", [{ id, ...item }, callback]);
        return id;
      },
    },
    identity: {
      getRedirectURL: (path = "") => new URL(path, `https://${info.id}.chromiumapp.org/`).href,
    },
    tabs: {
      connect: (tabId: number, { name, frameId, documentId }: Partial<PortTarget> = {}) =>
        connect({ tabId, frameId, documentId }, name),
    },
  };

  /** The first listener that answers has the word. One that will answer later says so by `true`, or by a promise. */
  const ask = (askId: number, name: string, values: unknown[]) => {
    let isOpen = true;
    // Sends the first word and drops the rest, so several listeners may try to answer.
    const end = (...word: ContextWord) => {
      if (isOpen) link.tell(...word);
      isOpen = false;
    };
    const answer = (hasAnswer: boolean, value?: unknown) => end("answer", askId, hasAnswer, value);
    const results = eventOf(name).fire([...values, (value: unknown) => answer(true, value)]);
    const promises = results.filter((result) => result instanceof Promise);
    for (const promise of promises) {
      promise.then(
        (value) => answer(true, value),
        (error) => end("refuse", askId, String(error?.message ?? error)),
      );
    }
    // With no promise and no `true`, nobody will answer later. If a listener has answered already,
    // this has no effect.
    if (promises.length === 0 && !results.includes(true)) answer(false);
  };

  /** This event alone has a function by which a listener answers whenever it likes. */
  const withSuggest = ([text, questionId]: unknown[]) => {
    // Bound to the id of its question, so a late answer still names the input that it belongs to.
    const suggest = (found: unknown) => call("omnibox.sendSuggestions", [questionId, found]);
    return [text, suggest];
  };

  link.receiveOther = (word: RuntimeWord) => {
    switch (word[0]) {
      case "event": {
        const [, name, values] = word;
        const isTyped = name === "omnibox.onInputChanged";
        return void eventOf(name).fire(isTyped ? withSuggest(values) : values);
      }
      case "ask":
        return ask(word[1], word[2], word[3]);
      case "port-open":
      case "port-message":
      case "port-close": {
        // Where `receive` gives back a port, the word's third entry names the event that presents
        // it to listeners. Otherwise there is nothing to fire.
        const port = ports.receive(word);
        if (port) eventOf(word[2] as string).fire([port]);
      }
    }
  };

  return Object.fromEntries(
    info.namespaces.map((name) => [name, membersOf(name, own[name] ?? {})]),
  );
}
