import type { DialogTexts } from "../../contract.ts";
import type { Question, QuestionCard } from "../windows/question-card.ts";

export interface RequestingFrame extends HTMLElement {
  partition: string;
  request: { createWebRequestInterceptor(options: object): EventTarget };
}

interface Credentials {
  username: string;
  password: string;
}

interface RequestEvent extends Event {
  request: { id: string; type: string; url: string };
}

/** A site or a proxy wants a name and a password. */
interface AuthEvent extends RequestEvent {
  response: {
    auth: {
      challenger: { host: string; port: number };
      isProxy: boolean;
      scheme: string;
      realm?: string;
    };
  };
  /** With an aborted signal the site's refusal comes through. */
  setCredentials(credentials: Promise<Credentials>, options: { signal: AbortSignal }): void;
}

export interface SignIn {
  /** Before the frame loads anything. */
  follow(frame: RequestingFrame): void;
  /** The frame may ask again. */
  allow(frame: HTMLElement): void;
}

/**
 * Runs in the host page, after `installQuestionCards`. Chromium's own box would lie over the whole window, whichever page
 * has brought it.
 */
export function installSignIn() {
  const { showQuestion } = globalThis as {
    /** Missing where no user could answer. */
    showQuestion?(frame: HTMLElement, question: Question): QuestionCard;
  };

  /** All that waits in one frame for one name and password. */
  interface Waiting {
    frame: HTMLElement;
    realm: string;
    /**
     * Of the frame's own document, if that waits too. It shows the refusal meanwhile: while a document is on its way its
     * page neither answers nor takes the keyboard.
     */
    refusedUrl: string | null;
    requests: Map<string, { give(credentials: Credentials): void; refuse(): void }>;
    card: QuestionCard | null;
  }
  interface Given {
    realm: string;
    credentials: Credentials;
    /** The last request that has got them. When that asks again, they were wrong. */
    request?: string;
  }
  const open = new Set<Waiting>();
  /** The body stands for all frames, which have the proxy in common. */
  const declined = new WeakSet<HTMLElement>();
  /** A refusal is on its way to them. */
  const refused = new WeakSet<HTMLElement>();
  /** For documents that are loaded anew, until they have come. */
  const given = new Map<HTMLElement, Given>();

  const isOver = ({ refusedUrl, requests }: Waiting) => refusedUrl === null && requests.size === 0;
  const end = (waiting: Waiting) => {
    open.delete(waiting);
    for (const { refuse } of waiting.requests.values()) refuse();
    waiting.card?.close();
  };

  const answer = (asked: Waiting, [username = "", password = ""]: string[]) => {
    for (const waiting of open) {
      if (waiting.realm !== asked.realm) continue;
      const credentials = { username, password };
      for (const { give } of waiting.requests.values()) give(credentials);
      waiting.requests.clear();
      end(waiting);
      if (waiting.refusedUrl === null) continue;
      given.set(waiting.frame, { realm: waiting.realm, credentials });
      waiting.frame.dispatchEvent(new Event("signed-in"));
    }
  };

  const decline = ({ frame }: Waiting) => {
    declined.add(frame);
    for (const waiting of open) if (waiting.frame === frame) end(waiting);
  };

  const show = (waiting: Waiting, asker: string, isProxy: boolean) => {
    const { dialogTexts } = globalThis as { dialogTexts?: DialogTexts };
    const texts = {
      signIn: "Sign in",
      username: "Username",
      password: "Password",
      siteWantsSignIn: "%s asks you to sign in.",
      proxyWantsSignIn: "The proxy %s asks you to sign in.",
      ...dialogTexts,
    };
    const text = isProxy ? texts.proxyWantsSignIn : texts.siteWantsSignIn;
    const question: Question = {
      type: "sign-in",
      text: text.replace("%s", () => asker),
      fields: [{ label: texts.username }, { label: texts.password, isSecret: true }],
      confirm: texts.signIn,
      canDecline: true,
      ended(typed) {
        // Else nobody waits for it any more.
        if (!open.has(waiting)) return;
        if (typed) answer(waiting, typed);
        else decline(waiting);
      },
    };
    return showQuestion?.(waiting.frame, question) ?? null;
  };

  /** What waits for the document that the frame has shown goes with it. */
  const leave = (frame: HTMLElement, stays: (waiting: Waiting) => boolean) => {
    for (const waiting of open) {
      if (waiting.frame !== frame || waiting.refusedUrl === null || stays(waiting)) continue;
      waiting.refusedUrl = null;
      if (isOver(waiting)) end(waiting);
    }
  };

  /** Chromium may leave out the rest, or add it. */
  const documentOf = (url: string) => {
    const { origin, pathname, search } = new URL(url);
    return origin + pathname + search;
  };

  const ask = (asking: RequestingFrame, event: AuthEvent) => {
    const { challenger, isProxy, scheme, realm: name = "" } = event.response.auth;
    const { id, type, url } = event.request;
    const frame = isProxy ? document.body : asking;
    const isPage = type === "main-frame" && !isProxy;
    asking.dispatchEvent(new CustomEvent("signs-in", { detail: isPage }));
    // Pages that nobody sees can't ask, nor can what is embedded in the program's own.
    const mayAsk = showQuestion && (isProxy || frame.hasAttribute("asks-in-place"));
    if (!mayAsk || declined.has(frame)) return event.preventDefault();
    const { host, port } = challenger;
    const storage = isProxy ? "" : asking.partition;
    const realm = JSON.stringify([storage, isProxy, host, port, scheme, name]);
    const refusal = new AbortController();
    const answerWith = (credentials: Promise<Credentials>) =>
      event.setCredentials(credentials, { signal: refusal.signal });

    const known = given.get(frame);
    if (isPage && known?.realm === realm && known.request !== id) {
      known.request = id;
      return answerWith(Promise.resolve(known.credentials));
    }
    if (isPage) given.delete(frame);
    let waiting = [...open].find((other) => other.frame === frame && other.realm === realm);
    const isNew = !waiting;
    waiting ??= { frame, realm, refusedUrl: null, requests: new Map(), card: null };
    open.add(waiting);
    if (isPage) {
      leave(frame, (other) => other === waiting);
      waiting.refusedUrl = documentOf(url);
      refused.add(frame);
      event.preventDefault();
    } else {
      const { requests } = waiting;
      answerWith(new Promise((give) => requests.set(id, { give, refuse: () => refusal.abort() })));
    }
    if (isNew) {
      waiting.card = show(waiting, isProxy ? `${host}:${port}` : new URL(url).origin, isProxy);
    }
  };

  const signIn: SignIn = {
    follow(frame) {
      const requests = frame.request.createWebRequestInterceptor({
        urlPatterns: ["*://*/*"],
        blocking: true,
      });
      const forget = (event: Event) => {
        const { id } = (event as RequestEvent).request;
        for (const waiting of open) {
          if (waiting.requests.delete(id) && isOver(waiting)) end(waiting);
        }
      };
      requests.addEventListener("authrequired", (event) => {
        // Costs nothing before: pages have requests that fail by the hundred.
        requests.addEventListener("erroroccurred", forget);
        ask(frame, event as AuthEvent);
      });
      frame.addEventListener("arrives", (event) => {
        const url = documentOf((event as CustomEvent<string>).detail);
        leave(frame, ({ refusedUrl }) => refusedUrl === url);
        if (!refused.delete(frame)) given.delete(frame);
      });
      frame.addEventListener("removed", () => {
        for (const waiting of open) if (waiting.frame === frame) end(waiting);
      });
    },
    allow(frame) {
      declined.delete(frame);
      declined.delete(document.body);
    },
  };
  Object.assign(globalThis, { signIn });
}
