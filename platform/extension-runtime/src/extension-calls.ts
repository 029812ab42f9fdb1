/*
 * Takes each call that an extension makes of Chrome and finds who answers it. A call is first
 * checked against what the extension and the kind of its context may use, then looked up among the
 * fixed answers, then given to the handler of its namespace; what no handler takes goes on to the
 * host program through options.answerCall. The handlers are built once and serve all extensions,
 * so the extension is passed along with the calls. Messages and ports are instead delivered to
 * contexts picked by extension or by tab, under an event name that depends on who is calling.
 */
import { toPageUrl } from "../../../shared/url/scheme-url.ts";
import type { ActionOutcome, ChromeTab, RuntimeOptions } from "../contract.ts";
import { ActionStates } from "./action.ts";
import { asSeenBy, tellsOfTabs } from "./as-seen-by.ts";
import type { BackgroundPage } from "./background-page.ts";
import { callBrowsingData } from "./browsing-data.ts";
import { commandsOf } from "./commands.ts";
import { ContextMenus } from "./context-menus.ts";
import { Cookies } from "./cookies.ts";
import type { ExtensionContext } from "./extension-context.ts";
import { isStorageArea } from "./extension-storage.ts";
import { documentIdOf, type FrameChoice, frameNumberOf, isChosen } from "./frame-numbers.ts";
import { Identity } from "./identity.ts";
import { Idle } from "./idle.ts";
import { Messages } from "./messages.ts";
import { askProgram, connectProgram } from "./native-programs.ts";
import { Notifications } from "./notifications.ts";
import { OffscreenPages } from "./offscreen.ts";
import { Omnibox } from "./omnibox.ts";
import type { OpenDocuments } from "./open-documents.ts";
import { callPermissions } from "./optional-hosts.ts";
import { languagesOf, PageCalls } from "./page-calls.ts";
import { panelBehaviorOf, setPanelBehavior } from "./panel-behavior.ts";
import { payloadOf } from "./payload.ts";
import type { ContextKind, PortTarget } from "./protocol.ts";
import { RequestRules } from "./request-rules.ts";
import type { RunningExtension } from "./running-extension.ts";
import { Scripting, type UserInjection } from "./scripting.ts";
import { TabFrames } from "./tab-frames.ts";
import { TabGrants } from "./tab-grants.ts";
import { usualAnswers } from "./usual-answers.ts";

/** What nobody has an answer to. */
const unanswered = [
  ...["proxy", "privacy", "contentSettings", "fontSettings", "tts", "webRequest", "tabGroups"],
  ...["tabCapture", "desktopCapture", "pageCapture", "debugger", "declarativeContent", "system"],
  ...["readingList", "power", "gcm"],
];

/** By the roles of their pages. Any other is that of a tab. */
const contextTypes: Record<string, string> = {
  extensions: "OFFSCREEN_DOCUMENT",
  "extension-popup": "POPUP",
  "extension-panel": "SIDE_PANEL",
};

type ContextFilter = { incognito?: boolean } & Record<string, unknown[]>;

/** Answers what extensions ask of Chrome, or hands it on. */
export class ExtensionCalls {
  readonly messages = new Messages();
  readonly menus: ContextMenus;
  readonly omnibox: Omnibox;
  readonly frames: TabFrames;
  readonly rules: RequestRules;
  private readonly grants: TabGrants;
  private readonly scripting: Scripting;
  readonly cookies: Cookies;
  private readonly identity: Identity;
  readonly idle: Idle;
  private readonly notifications: Notifications;
  private readonly offscreen: OffscreenPages;
  readonly actions: ActionStates;
  private readonly pages: PageCalls;

  constructor(
    private readonly options: RuntimeOptions,
    private readonly extensions: ReadonlyMap<string, RunningExtension>,
    private readonly background: BackgroundPage,
    documents: OpenDocuments,
  ) {
    this.scripting = new Scripting(options.tabs, documents);
    this.frames = new TabFrames(options.tabs, documents);
    this.pages = new PageCalls(options.tabs, documents);
    this.cookies = new Cookies(background, extensions);
    this.identity = new Identity(options.host, options.partition);
    this.idle = new Idle(options.host.screen, extensions);
    this.offscreen = new OffscreenPages(background, options.host.system);
    this.notifications = new Notifications(options.host);
    // Has to exist before the menus, which are given the same object. What is granted there and
    // what a pressed button or a command grants thus ends up in one place.
    this.grants = new TabGrants(options.tabs, documents);
    this.menus = new ContextMenus(extensions, options.tabs.describe, this.grants);
    this.omnibox = new Omnibox(extensions);
    this.actions = new ActionStates(({ id }) => options.tellAction(id));
    this.rules = new RequestRules(options.setRequestRule, options.tabs);
  }

  async answer(context: ExtensionContext, type: string, values: unknown[]): Promise<unknown> {
    const { extension } = context;
    // For "storage.local.get" the namespace is "storage", the path is ["local", "get"] and the
    // method is "local.get". Most handlers take the method, while storage takes the path apart.
    const [namespace = "", ...path] = type.split(".");
    const method = path.join(".");
    // Comes before everything else, so that even a fixed answer is given only to a context that
    // may use the call. Namespaces without an answer fail here by name rather than reaching the
    // host program.
    if (!extension.mayUse(type, context.kind) || unanswered.includes(namespace)) {
      throw new Error(`chrome.${type} is not available`);
    }
    // Asks whether the name is there, not what it holds, so a fixed answer may itself be undefined
    // or null.
    if (usualAnswers.has(type)) return usualAnswers.get(type);
    switch (namespace) {
      case "storage": {
        // "local.get" gives the area "local" and the action "get". A name that is no storage area
        // leaves the switch and is handed on like any other call.
        const [area = "", action = ""] = path;
        if (isStorageArea(area)) {
          return extension.storage.call(area, action, values[0], context.isInSite);
        }
        break;
      }
      case "alarms":
        return extension.alarms.call(method, values);
      case "scripting":
        return this.scripting.call(extension, method, values);
      case "action": {
        // The answer comes wrapped in an object, which tells a method that answers undefined from
        // one that isn't handled here. Only the latter is handed on.
        const answer = this.actions.call(extension, method, values);
        if (answer) return answer.value;
        break;
      }
      case "browsingData":
        // Gets just the three abilities it needs. Its questions go straight to options.answerCall,
        // so they name no page, and their answers aren't reshaped as those of leave are.
        return callBrowsingData(method, values, {
          isClosed: (url) => extension.sites.isClosed(url),
          send: (command, params) => this.background.send(command, params),
          ask: (named, payload) =>
            this.options.answerCall({
              extensionId: extension.id,
              type: named,
              payload,
              isCalled: extension.isCalled,
            }),
        });
      case "cookies":
        return this.cookies.call(extension, method, values);
      case "permissions":
        // Whatever the handler can't settle alone is passed on under the same call name, with the
        // permissions it still wants as the only value.
        return callPermissions(extension, method, (values[0] ?? {}) as object, (wanted) =>
          this.leave(context, type, [wanted]),
        );
      case "identity":
        return this.identity.call(extension, method, values);
      case "idle":
        return this.idle.call(extension, method, values);
      case "userScripts":
        if (method === "execute") {
          return this.scripting.executeForUser(extension, values[0] as UserInjection);
        }
        return extension.userScripts.call(method, values);
      case "notifications":
        return this.notifications.call(extension, method, values);
      case "offscreen":
        return this.offscreen.call(extension, method, values[0]);
      case "webNavigation":
        return this.frames.call(extension, method, values[0]);
      case "management":
        if (method === "getSelf") return describeSelf(extension);
        break;
      case "i18n":
        if (method === "getAcceptLanguages") return [extension.source.language];
        if (method === "detectLanguage") return languagesOf(String(values[0]));
        break;
      case "commands":
        if (method === "getAll") return commandsOf(extension);
        break;
      case "contextMenus":
        return this.menus.call(extension, method, values);
      case "declarativeNetRequest":
        return this.rules.call(extension, method, values[0]);
      case "omnibox":
        return this.omnibox.call(extension, method, values);
      case "sidePanel":
        if (method === "getPanelBehavior") return panelBehaviorOf(extension);
        if (method === "setPanelBehavior") return setPanelBehavior(extension, values[0]);
        break;
      case "runtime":
        return this.answerRuntime(context, method, values);
      case "tabs":
        // Any other method of tabs matches none of these and is handed on below.
        if (method === "sendMessage") return this.sendToTab(context, values);
        if (method === "captureVisibleTab") return this.pages.captureVisibleTab(extension, values);
        if (method === "detectLanguage") return this.pages.detectLanguage(values);
    }
    return this.leave(context, type, values);
  }

  /** The user has pressed its button. Answers the page that the button opens, or has the extension hear of it. */
  async pressAction(
    extension: RunningExtension,
    tab: ChromeTab,
    hasPanel: boolean,
  ): Promise<ActionOutcome> {
    // The order decides the outcome. A disabled button does nothing and grants nothing. Otherwise
    // the tab is granted first, so the grant is in place before a popup or panel opens or the
    // event is told. A popup wins over the panel, and the click event is told only when neither
    // opens.
    const nothing = { popupUrl: null, opensPanel: false };
    const ask = (method: string) => this.actions.call(extension, method, [tab.id])?.value;
    if (!ask("isEnabled")) return nothing;
    await this.grants.grant(extension, tab);
    const popup = ask("getPopup") as string;
    if (popup) return { ...nothing, popupUrl: extension.ownPage(popup) };
    if (hasPanel && (await panelBehaviorOf(extension)).openPanelOnActionClick)
      return { ...nothing, opensPanel: true };
    // The event waits for the start, since the listeners are added by code that runs then.
    await extension.started;
    extension.tell("action.onClicked", [asSeenBy(extension, tab)]);
    return nothing;
  }

  /** A command of the manifest. The user may be at no page that the extension knows. */
  async fireCommand(extension: RunningExtension, name: string, tab?: ChromeTab) {
    extension.noteCall();
    // Without a tab nothing is granted, but the event is told all the same.
    if (tab) await this.grants.grant(extension, tab);
    await extension.started;
    extension.tell("commands.onCommand", [name, asSeenBy(extension, tab)]);
  }

  async connect(opener: ExtensionContext, portId: string, target: PortTarget) {
    const { tabId, extensionId, application } = target;
    // Naming its own id doesn't make an extension external to itself. Only a different id does.
    const isExternal = extensionId !== undefined && extensionId !== opener.extension.id;
    const event = eventFor("onConnect", opener.kind, isExternal);
    await this.messages.connect(
      opener,
      portId,
      target.name,
      event,
      this.senderOf(opener),
      async () => {
        // The first of these that is given decides: a native program, then a tab, then the pages
        // and worker of an extension. With both an application and a tabId, the tab is ignored.
        if (application !== undefined) {
          return [await connectProgram(opener, application, this.messages)];
        }
        if (tabId === undefined) return this.ownContexts(opener, extensionId);
        // A caller that may not use tabs.connect gets an empty list of receivers here, not an
        // error of its own.
        const mayConnect = opener.extension.mayUse("tabs.connect", opener.kind);
        return mayConnect ? this.contextsIn(opener.extension, tabId, target) : [];
      },
    );
  }

  private async answerRuntime(context: ExtensionContext, method: string, values: unknown[]) {
    const { extension } = context;
    switch (method) {
      case "sendMessage": {
        const [first, second] = values;
        // The first of several values is an id only if it is 32 letters from a to p. So ("hi", {})
        // sends "hi" to the caller's own extension, and a single value is the message even when it
        // looks like an id.
        const isNamed = values.length > 1 && /^[a-p]{32}$/.test(String(first));
        const [extensionId, message] = isNamed ? [String(first), second] : [extension.id, first];
        const isExternal = extensionId !== extension.id;
        const event = eventFor("onMessage", context.kind, isExternal);
        const receivers = await this.ownContexts(context, extensionId);
        return this.messages.ask(receivers, event, [message, this.senderOf(context)]);
      }
      case "sendNativeMessage":
        return askProgram(context, String(values[0]), values[1]);
      case "reload":
        // The closing isn't waited for. What the caller gets is the outcome of the new start.
        void this.offscreen.call(extension, "closeDocument");
        return this.background.start(extension);
      case "openOptionsPage": {
        // An options_page of its own wins over the page in options_ui. The default reads
        // options_ui, so that has to stand first in the pattern.
        const { options_ui, options_page = options_ui?.page } = extension.source.manifest;
        if (!options_page) throw new Error("Could not create an options page.");
        // Goes through leave and not answer, so no permission for tabs.create is asked of the
        // extension. The new tab isn't passed back to the caller.
        await this.leave(context, "tabs.create", [{ url: extension.ownPage(options_page) }]);
        return;
      }
      case "getContexts":
        return this.contextsFor(extension, values[0] as ContextFilter | undefined);
    }
    // The method has lost its namespace by now, so it is put back before the call is handed on.
    return this.leave(context, `runtime.${method}`, values);
  }

  private contextsFor(extension: RunningExtension, filter: ContextFilter = {}) {
    // Leaves only the worker and the extension's own pages. Its worlds in the documents of sites
    // aren't reported.
    const all = [...extension.contexts].filter(({ isInSite }) => !isInSite);
    const described = all.map(({ kind, number, place: { document } }) => {
      // A page that belongs to no tab is reported with -1 for the tab and the window, and as not
      // incognito.
      const tab = this.options.tabs.of(document.page);
      return {
        contextId: String(number),
        contextType: kind === "worker" ? "BACKGROUND" : (contextTypes[document.page.role] ?? "TAB"),
        documentId: documentIdOf(document),
        documentUrl: toPageUrl(document.url),
        documentOrigin: new URL(extension.baseUrl).origin,
        frameId: kind === "worker" ? -1 : frameNumberOf(document),
        tabId: tab?.id ?? -1,
        windowId: tab?.windowId ?? -1,
        incognito: tab?.incognito ?? false,
      };
    });
    // Only incognito is a single value; the rest are lists whose names lose their last letter to
    // give the field. With { contextTypes: ["POPUP"], tabIds: [3] }, a context has to be a popup
    // and in tab 3. An empty filter lets all through, while a list for a field that doesn't exist
    // is compared with undefined and as a rule lets none through.
    const { incognito, ...lists } = filter;
    return described.filter(
      (context: Record<string, unknown>) =>
        (incognito === undefined || context.incognito === incognito) &&
        // "tabIds" has what may stand in "tabId".
        Object.entries(lists).every(([name, some]) => some.includes(context[name.slice(0, -1)])),
    );
  }

  private sendToTab(context: ExtensionContext, [tabId, message, options]: unknown[]) {
    const choice = (options ?? {}) as FrameChoice;
    const receivers = this.contextsIn(context.extension, Number(tabId), choice);
    // The receivers belong to the caller's own extension, so the plain event is right whatever the
    // kind of the caller.
    return this.messages.ask(receivers, "runtime.onMessage", [message, this.senderOf(context)]);
  }

  /** Of an extension's worker and pages, but for the caller itself. */
  private async ownContexts(caller: ExtensionContext, extensionId = caller.extension.id) {
    const extension = this.extensions.get(extensionId);
    // An extension that isn't running, or that doesn't hear this caller, gives no receivers rather
    // than an error.
    if (!extension?.hears(caller)) return [];
    // The contexts are read only after the wait, so that a worker or page that appears during the
    // start is among them.
    await this.background.whenStarted(extension);
    // Leaving out the caller keeps a message from coming back to the page or worker that sent it.
    return [...extension.contexts].filter(
      (context) => (context.kind === "worker" || context.kind === "page") && context !== caller,
    );
  }

  private contextsIn(extension: RunningExtension, tabId: number, choice: FrameChoice) {
    // Contexts are matched by the very page object behind the tab, then narrowed to the chosen
    // frames. Worlds of the kind "user" are passed over, so messages and ports to a tab don't
    // reach user scripts.
    const page = this.options.tabs.pageOf(tabId);
    return [...extension.contexts].filter(
      ({ kind, place: { document } }) =>
        kind !== "user" && document.page === page && isChosen(document, choice),
    );
  }

  private senderOf({ extension, kind, place }: ExtensionContext) {
    const { id } = extension;
    const { document } = place;
    // A worker is in no tab or frame, so it is described by the extension's id and origin alone.
    if (kind === "worker") return { id, origin: new URL(extension.baseUrl).origin };
    const url = toPageUrl(document.url);
    const tab = this.options.tabs.of(document.page);
    // A site that calls is no part of the extension, so it gets no id and the receiver can tell
    // the two apart. An address that can't be parsed gives an undefined origin instead of
    // throwing.
    return {
      ...(kind !== "site" && { id }),
      url,
      origin: URL.parse(url)?.origin,
      // Extensions take whoever has these for a page of a tab, and no panel of their own.
      ...(tab && {
        frameId: frameNumberOf(document),
        documentId: documentIdOf(document),
        tab: asSeenBy(extension, tab),
      }),
    };
  }

  private async leave(
    { extension, page, kind }: ExtensionContext,
    type: string,
    values: unknown[],
  ) {
    const payload = payloadOf(type, values, extension.baseUrl);
    // For a worker no page is named, so the host program can't take the page it runs in for the
    // place of the call.
    const answer = await this.options.answerCall({
      extensionId: extension.id,
      type,
      payload,
      isCalled: extension.isCalled,
      page: kind === "worker" ? undefined : page,
    });
    // Answers without tabs go back untouched. The others are cut down to what this extension may
    // see of a tab.
    if (!tellsOfTabs(type)) return answer;
    const seen = asSeenBy(extension, answer);
    const ofPage = ["url", "title", "favIconUrl"];
    // Say a query for the title "Inbox" finds two tabs and the extension may see the address of
    // one: only that one comes back, since the mere match would give away the other's title. A
    // query by window or state keeps both, one of them without its address.
    const isByPage = type === "tabs.query" && ofPage.some((name) => name in payload);
    // What is found by one of these tells of it.
    return isByPage ? (seen as Partial<ChromeTab>[]).filter(({ url }) => url !== undefined) : seen;
  }
}

/** By which a context is called, as the extension trusts the caller. */
function eventFor(event: "onConnect" | "onMessage", kind: ContextKind, isExternal: boolean) {
  // Cutting off "on" turns "onMessage" into "runtime.onUserScriptMessage". This comes first, so a
  // user script keeps its own event even when it names another extension. A site's page counts as
  // external like another extension does, which gives "runtime.onMessageExternal"; all others get
  // the plain event.
  if (kind === "user") return `runtime.onUserScript${event.slice(2)}`;
  return `runtime.${event}${isExternal || kind === "site" ? "External" : ""}`;
}

function describeSelf({ id, source }: RunningExtension) {
  const { version, description = "" } = source.manifest;
  // The same for every extension: one that can ask is running, and so enabled.
  const state = { enabled: true, type: "extension", installType: "normal", mayDisable: true };
  return { id, name: source.name, version, description, ...state };
}
