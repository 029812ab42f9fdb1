/*
 * Builds the script that draws the messenger inside the frame and answers to `window.Intercom`.
 * After "boot", `follow` keeps one request open at a time and replaces the conversations and the
 * token with each newer answer, while `draw` rebuilds the content from the shared variables.
 * `send` does not add a message to the list itself: what was sent appears when `follow` brings it.
 * Drafts are kept for each conversation in session storage.
 */
import type { SupportConversation } from "../support-conversations.ts";
import { buildHelpers } from "./frame-script.ts";

/** The messenger itself: a list of conversations, one of them, and a field to write in. */
export function widgetScript(): string {
  // Only the source text of `runWidget` reaches the browser, so the styles are passed in as an
  // argument. Another constant or import of this module would be undefined there.
  return `(() => { ${buildHelpers}; (${runWidget})(${JSON.stringify(style)}); })()`;
}

const style = `
  main {
    position: fixed; right: 20px; bottom: 20px; box-sizing: border-box; color-scheme: light dark;
    display: flex; flex-direction: column; width: min(400px, 100% - 40px); height: min(640px, 100% - 40px);
    border: 1px solid #8886; border-radius: 12px; background: Canvas; color: CanvasText; font: 14px/1.45 system-ui, sans-serif;
  }
  header, form { display: flex; align-items: center; gap: 8px; padding: 12px 16px; }
  header { border-bottom: 1px solid #8884; }
  form { border-top: 1px solid #8884; }
  h1 { flex: 1; margin: 0; font-size: 15px; }
  section { flex: 1; display: flex; flex-direction: column; gap: 8px; padding: 16px; overflow-y: auto; }
  p { max-width: 80%; margin: 0; padding: 8px 12px; border-radius: 12px; background: #8882; white-space: pre-wrap; overflow-wrap: anywhere; }
  p.own { align-self: flex-end; background: #0060c0; color: #fff; }
  p.note { max-width: none; padding: 0; background: none; opacity: 0.75; }
  a { color: inherit; }
  button, textarea { border: 1px solid #8886; border-radius: 8px; background: none; color: inherit; font: inherit; }
  button { padding: 6px 12px; cursor: pointer; }
  section button { flex: none; overflow: hidden; padding: 10px 12px; text-align: left; text-overflow: ellipsis; white-space: nowrap; }
  textarea { flex: 1; box-sizing: border-box; height: 56px; padding: 8px; resize: none; }
  [hidden] { display: none; }`;

function runWidget(css: string) {
  const retryMs = 2000;
  const draftsKey = "support-drafts";
  let storage: Storage | null = null;
  // In such a browser merely reading `sessionStorage` throws, so the access itself has to be
  // inside the try. Without storage the messenger works but keeps no drafts.
  try {
    storage = sessionStorage;
  } catch {
    // Some browsers give a frame none.
  }

  const make = <Name extends keyof HTMLElementTagNameMap>(
    name: Name,
    fields: object = {},
    children: (Node | string)[] = [],
  ) => {
    const element = Object.assign(document.createElement(name), fields);
    element.append(...children);
    return element;
  };

  let settings: Record<string, unknown> = {};
  let token = "";
  let conversations: SupportConversation[] | null = null;
  /** The conversation that shows; null for the list, where the field begins a new one. */
  let openId: number | null = null;
  let note = "";
  let onHide = () => {};
  let connection: AbortController | null = null;
  /** The message that is on its way, or could not be sent. */
  let sending = { text: "", key: "" };

  const back = make("button", { textContent: "‹", ariaLabel: "All conversations" });
  const title = make("h1");
  const close = make("button", { textContent: "×", ariaLabel: "Close" });
  const content = make("section");
  const field = make("textarea", {
    ariaLabel: "Message",
    placeholder: "Write to the support team",
  });
  const form = make("form", {}, [field, make("button", { textContent: "Send" })]);
  const panel = make("main", {}, [make("header", {}, [back, title, close]), content, form]);
  // The frame script finds the text field and measures the panel by this id, and it measures the
  // first child, so the panel has to stay the first.
  const container = make("div", { id: "intercom-container" }, [panel]);
  document.head.append(make("style", { textContent: css }));

  /** What is typed stays with this browser tab until it is sent, for its user alone. */
  const readDrafts = (): { userId: unknown; texts: Record<string, string> } => {
    // With no storage or nothing kept, the text "null" is parsed and fresh drafts are returned.
    // Drafts under another user's id are passed over in the same way.
    const kept = JSON.parse(storage?.getItem(draftsKey) ?? "null");
    return kept?.userId === settings.user_id ? kept : { userId: settings.user_id, texts: {} };
  };
  const keepDraft = (id: number | null, text: string) => {
    const drafts = readDrafts();
    // The draft of a new conversation has the id null and is kept under the key "null".
    drafts.texts[String(id)] = text;
    storage?.setItem(draftsKey, JSON.stringify(drafts));
  };

  const withLinks = (text: string) =>
    text.split(/(https?:\/\/[^\s)]+)/).map((part, at) => {
      // Splitting by a pattern with a group keeps the matches, so links stand at the odd places. A
      // text with one link in its middle gives three parts, with the link at 1. Other parts stay
      // strings and are appended as text, never as markup.
      const link = { href: part, target: "_blank", rel: "noopener", textContent: part };
      return at % 2 === 1 ? make("a", link) : part;
    });

  const draw = () => {
    // Redrawing replaces the buttons, so the id of the focused one is remembered and its successor
    // gets the focus back. Messages have no id and are left out.
    const focused = [...content.children].find((line) => line === document.activeElement)?.id;
    const isList = openId === null;
    const open = conversations?.find(({ id }) => id === openId);
    back.hidden = isList;
    title.textContent = isList ? "Support" : "Conversation";
    const lines = isList
      ? (conversations ?? []).map(({ id, messages }) =>
          make("button", {
            id: `conversation-${id}`,
            textContent: messages.at(-1)?.text ?? "",
            onclick: () => go(id),
          }),
        )
      : (open?.messages ?? []).map(({ text, isFromTeam }) =>
          make("p", { className: isFromTeam ? "" : "own" }, withLinks(text)),
        );
    // An open conversation that has not arrived yet also says that it is loading, for example
    // right after its first message was sent.
    const hint = isList && conversations ? "How can we help?" : "Loading…";
    const said = note || (lines.length === 0 ? hint : "");
    content.replaceChildren(...lines, ...(said ? [make("p", { className: "note" }, [said])] : []));
    if (focused) document.getElementById(focused)?.focus();
    if (!isList) content.scrollTop = content.scrollHeight;
  };

  const show = (id: number | null) => {
    // Set before the draft is read and the panel drawn, as both depend on which conversation is
    // open. An earlier note goes with the change.
    openId = id;
    note = "";
    field.value = readDrafts().texts[String(id)] ?? "";
    // What is put in again loses the keyboard.
    if (!container.isConnected) document.body.append(container);
    draw();
  };

  /** The button that was pressed for it goes, and the keyboard with it. */
  const go = (id: number | null) => {
    // Comes before the focus, because a field outside the document cannot take it.
    show(id);
    field.focus();
  };

  const request = (path: string, options: RequestInit = {}) => {
    // The token is read at each call, so a request uses the newest one that `follow` has received.
    const headers = { ...options.headers, Authorization: `Bearer ${token}` };
    return fetch(`${settings.api_base}/conversations${path}`, { ...options, headers });
  };

  /** Each answer comes once there is a newer message than the last one here. */
  const follow = async (signal: AbortSignal) => {
    // Starting at -1 gets the first answer at once, even for a user without messages. That answer
    // gives 0, which differs from -1, so the empty list is drawn instead of the loading hint.
    for (let last = -1; !signal.aborted; ) {
      const answer = await request(`?after=${last}`, { signal }).catch(() => null);
      // An aborted request also ends as null, so this check has to come before null is treated as
      // a failure to retry.
      if (signal.aborted) return;
      // Trying again with a refused token would not help, so the loop ends here. Only another
      // "boot" starts it again.
      if (answer?.status === 401) {
        note = "Close this and open it again to go on.";
        return draw();
      }
      if (!answer?.ok) {
        await new Promise((resolve) => setTimeout(resolve, retryMs));
        continue;
      }
      const news = await answer.json();
      // Taken even when there is no news, since otherwise the token would run out while the
      // messenger stays open and quiet.
      token = news.token;
      const ids = news.conversations.flatMap((known: SupportConversation) =>
        known.messages.map(({ id }) => id),
      );
      const newest = Math.max(0, ...ids);
      // The wait ran out without a new message. Not drawing leaves the scroll position as the user
      // has it.
      if (newest === last) continue;
      last = newest;
      conversations = news.conversations;
      draw();
    }
  };

  const send = async () => {
    const text = field.value.trim();
    // While a message is on its way the field is read-only, which also keeps a second press of
    // Enter or the button from sending it again.
    if (!text || field.readOnly) return;
    // A second try of the same message counts once.
    if (sending.text !== text) sending = { text, key: crypto.randomUUID() };
    // The user may open another conversation before the answer comes, so the one that was written
    // to is remembered.
    const id = openId;
    field.readOnly = true;
    const answer = await request(id === null ? "" : `/${id}`, {
      method: "POST",
      headers: { "Idempotency-Key": sending.key },
      body: JSON.stringify({ text }),
    }).catch(() => null);
    field.readOnly = false;
    if (!answer?.ok) {
      note = "This was not sent. Try again.";
      return draw();
    }
    sending = { text: "", key: "" };
    // Only a sent message clears its draft. After a failure both the text and the key stay for the
    // next try.
    keepDraft(id, "");
    const { id: sentTo } = await answer.json();
    // Moves on only if the user is still where the message was sent from. For a new conversation
    // this goes from the list to the id just given, and it also empties the field.
    if (openId === id) show(sentTo);
  };

  const hide = () => {
    // Hiding twice tells the listener only once.
    if (!container.isConnected) return;
    container.remove();
    onHide();
  };

  field.oninput = () => keepDraft(openId, field.value);
  field.onkeydown = (event) => {
    // Enter may only confirm a word in an input method. Some browsers mark such a key with the
    // code 229 and not with `isComposing`.
    const isComposing = event.isComposing || event.keyCode === 229;
    if (event.key !== "Enter" || event.shiftKey || isComposing) return;
    event.preventDefault();
    void send();
  };
  form.onsubmit = (event) => {
    event.preventDefault();
    void send();
  };
  back.onclick = () => go(null);
  close.onclick = hide;

  const calls: Record<string, (value: never) => void> = {
    boot(given: Record<string, unknown>) {
      // Comes first, because `readDrafts` compares the stored user with the one in the settings.
      settings = given;
      // Nothing that another user has typed stays.
      storage?.setItem(draftsKey, JSON.stringify(readDrafts()));
      token = String(given.intercom_user_jwt ?? "");
      // A second "boot" ends the earlier loop, so that two of them never write to the same
      // variables.
      connection?.abort();
      connection = new AbortController();
      void follow(connection.signal);
    },
    onHide(listener: () => void) {
      onHide = listener;
    },
    show: () => show(null),
    showMessages: () => show(null),
    showConversation: (id: number) => show(id),
    hide,
    shutdown() {
      // Without this the loop would go on asking after the settings and the token are cleared.
      connection?.abort();
      settings = {};
      token = "";
      conversations = null;
    },
  };
  // The queue hangs on the function that the next line replaces, so it is taken first. The calls
  // then run in the order in which they were made, "boot" before the view to show. Names that
  // `calls` does not have are ignored.
  const waiting = window.Intercom?.q ?? [];
  window.Intercom = (name, value) => calls[String(name)]?.(value as never);
  for (const call of waiting) window.Intercom(...call);
}
