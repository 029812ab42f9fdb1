import type { DialogTexts } from "../contract.ts";
import type { Question, QuestionCard } from "./question-card.ts";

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
    requests: Map<string, { give(credentials: Credentials): void; refuse(): void }>;
    card: QuestionCard | null;
  }
  const open = new Set<Waiting>();
  const declined = new WeakSet<HTMLElement>();

  const end = (waiting: Waiting) => {
    open.delete(waiting);
    waiting.card?.close();
  };

  const answer = (asked: Waiting, [username = "", password = ""]: string[]) => {
    for (const waiting of open) {
      if (waiting.realm !== asked.realm) continue;
      for (const { give } of waiting.requests.values()) give({ username, password });
      end(waiting);
    }
  };

  const decline = ({ frame }: Waiting) => {
    declined.add(frame);
    for (const waiting of open) {
      if (waiting.frame !== frame) continue;
      for (const { refuse } of waiting.requests.values()) refuse();
      end(waiting);
    }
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

  const ask = (frame: RequestingFrame, event: AuthEvent) => {
    const { challenger, isProxy, scheme, realm: name = "" } = event.response.auth;
    // Pages that nobody sees can't ask, nor can what is embedded in the program's own.
    const mayAsk = showQuestion && (isProxy || frame.hasAttribute("asks-in-place"));
    if (!mayAsk || declined.has(frame)) return event.preventDefault();
    const { host, port } = challenger;
    const storage = isProxy ? "" : frame.partition;
    const realm = JSON.stringify([storage, isProxy, host, port, scheme, name]);
    const refusal = new AbortController();
    let give = (_: Credentials) => {};
    const credentials = new Promise<Credentials>((resolve) => {
      give = resolve;
    });
    event.setCredentials(credentials, { signal: refusal.signal });
    const request = { give, refuse: () => refusal.abort() };
    const known = [...open].find((other) => other.frame === frame && other.realm === realm);
    if (known) return known.requests.set(event.request.id, request);

    const requests = new Map([[event.request.id, request]]);
    const waiting: Waiting = { frame, realm, requests, card: null };
    open.add(waiting);
    const asker = isProxy ? `${host}:${port}` : new URL(event.request.url).origin;
    waiting.card = show(waiting, asker, isProxy);
    const isPage = event.request.type === "main-frame";
    frame.dispatchEvent(new CustomEvent("signs-in", { detail: isPage }));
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
          const hasEnded = waiting.frame === frame && waiting.requests.delete(id);
          if (hasEnded && waiting.requests.size === 0) end(waiting);
        }
      };
      requests.addEventListener("authrequired", (event) => {
        // Costs nothing before: pages have requests that fail by the hundred.
        requests.addEventListener("erroroccurred", forget);
        ask(frame, event as AuthEvent);
      });
      frame.addEventListener("removed", () => {
        for (const waiting of open) if (waiting.frame === frame) end(waiting);
      });
    },
    allow: (frame) => void declined.delete(frame),
  };
  Object.assign(globalThis, { signIn });
}
