/*
 * Runs extensions in one session partition and routes what reaches them: requests to their
 * addresses, stages of documents, and words from script worlds. Registering enters an extension in
 * a map by id, opens its worlds, catches up with open documents and starts its background. Code
 * that has waited checks that map again, as the extension may have left it meanwhile. Words go
 * through `take`, which finds or opens a context for their place and passes them on to the shared
 * calls object. Documents go through `follow`, which runs scripts in two steps, and the second
 * relies on what the first decided.
 */
import { join } from "node:path";
import type { SiteAccess } from "../../../shared/types/extensions.ts";
import { matchPatterns } from "../../../shared/url/match-pattern.ts";
import type {
  DocumentStage,
  PageDebugger,
  PageDocument,
  SchemeRequest,
  Session,
  WebContents,
  World,
  WorldPlace,
} from "../../desktop/contract.ts";
import type {
  ExtensionRuntimeHandle,
  LoadedExtension,
  PartitionRuntime,
  RuntimeOptions,
} from "../contract.ts";
import { asSeenBy, tellsOfTabs } from "./as-seen-by.ts";
import { BackgroundPage } from "./background-page.ts";
import { runRelay } from "./chrome/port-to-runtime.ts";
import { commandsOf } from "./commands.ts";
import { ContentScripts } from "./content-scripts.ts";
import { ExtensionCalls } from "./extension-calls.ts";
import { answerPlace, ExtensionContext } from "./extension-context.ts";
import { contextScript, hasFilesFor, mayShow, serveExtension } from "./extension-files.ts";
import { clearStored } from "./extension-storage.ts";
import { log } from "./logger.ts";
import { type ReadExtension, readExtension } from "./manifest.ts";
import { OpenDocuments } from "./open-documents.ts";
import { OwnRequests } from "./own-requests.ts";
import { backgroundHost, backgroundPath, type ContextKind, type ContextWord } from "./protocol.ts";
import { RunningExtension } from "./running-extension.ts";
import { closedSites } from "./site-access.ts";
import { withOrigins } from "./site-policy.ts";
import { TalkingSites } from "./talking-sites.ts";
import { UserScripts } from "./user-scripts.ts";

/** A page opens all the same when its requests can't be had. */
const longestWaitMs = 1000;

/** Whether extensions act on a document, by their ids. One that begins anew leaves alone what it has met before. */
const actors = new WeakMap<PageDocument, Map<string, Promise<boolean>>>();

/**
 * Counts registrations across the runtimes of all partitions, so that the name of a world is new
 * each time: `extension abc 1` may be followed by `extension abc 2`, even when another runtime
 * makes the second.
 */
let lastStart = 0;

export function createPartitionRuntime(options: RuntimeOptions): PartitionRuntime {
  return new PartitionExtensions(options);
}

/** Runs the extensions of a partition: their workers, their pages, and their scripts in documents of sites. */
class PartitionExtensions implements PartitionRuntime {
  /**
   * By id, which is also the host of an extension's address. An entry here is what counts as
   * running. A new start under the same id puts in another object, so compare objects, not ids,
   * after a wait.
   */
  private readonly running = new Map<string, RunningExtension>();
  /** Since the program has started. */
  private readonly begun = new Set<string>();
  /**
   * A place gets its entry with its first word, not when its document opens. The entry goes with
   * the document, or when the extension is unloaded.
   */
  private readonly contexts = new Map<WorldPlace, ExtensionContext>();
  /** Nobody hears them any more. */
  private readonly ended = new WeakSet<WorldPlace>();
  private readonly documents = new OpenDocuments();
  /** Of tabs that show a page of an extension. */
  private readonly requests = new WeakMap<WebContents, OwnRequests>();
  private readonly session: Session;
  private readonly closed: RegExp;
  private readonly ownServers: RegExp;
  private readonly background: BackgroundPage;
  private readonly calls: ExtensionCalls;
  /** Beside the scripts of extensions' own pages, which have no other way to the runtime. */
  private readonly pages: World;

  readonly contextMenus: ExtensionRuntimeHandle["contextMenus"];
  readonly omnibox: ExtensionRuntimeHandle["omnibox"];

  /**
   * An event for an extension that is still starting waits for `started` instead of being lost,
   * and one for an id that does not run is dropped. Values about tabs are fitted to the extension
   * when it is told, not when the event is dispatched.
   */
  readonly frameListeners = {
    dispatch: (extensionId: string, eventName: string, ...values: unknown[]) => {
      const extension = this.running.get(extensionId);
      extension?.started.then(() => {
        const told = tellsOfTabs(eventName) ? asSeenBy(extension, values) : values;
        extension.tell(eventName, told);
      });
    },
  };

  /**
   * Unlike the dispatch above, these throw for an extension that does not run, because they go
   * through `find`.
   */
  readonly commands: ExtensionRuntimeHandle["commands"] = {
    list: (extensionId) => commandsOf(this.find(extensionId)),
    setShortcuts: (extensionId, shortcuts) => {
      this.find(extensionId).shortcuts = shortcuts;
    },
    fire: (extensionId, name, browserTabId) => {
      const tab = browserTabId ? this.options.tabs.describe(browserTabId) : undefined;
      void this.calls.fireCommand(this.find(extensionId), name, tab);
    },
  };

  readonly action = {
    looks: (extensionId: string) => this.calls.actions.looksOf(this.find(extensionId)),
  };

  readonly loadedExtensions = {
    list: () => Array.from(this.running.values(), ({ source }) => source),
  };

  /**
   * Fields are set before this body runs, so the functions in the fields above must read
   * `this.calls` only when they are called. The background and the calls get the map `running`
   * itself, not a copy, and so see later starts and ends.
   */
  constructor(private readonly options: RuntimeOptions) {
    const { host, partition } = options;
    this.session = host.sessions.fromPartition(partition);
    this.closed = closedSites(options);
    this.ownServers = matchPatterns(options.ownServers);
    this.background = new BackgroundPage(host, partition, this.running);
    this.calls = new ExtensionCalls(options, this.running, this.background, this.documents);
    this.contextMenus = this.calls.menus.handle;
    this.omnibox = this.calls.omnibox.handle;
    this.session.handleScheme("chrome-extension", (request) => this.serve(request));
    this.pages = this.session.openWorld({
      name: "extension pages",
      script: `(${runRelay})()`,
      // The first sign of a text is a mark and no part of the JSON: `+["ready"]` is noted as a
      // call and then read as `["ready"]`. Who speaks is taken from the address of the document,
      // not from the text.
      receive: (text, place) => {
        const { host, pathname } = new URL(place.document.url);
        const extension = this.running.get(host);
        const kind = pathname === backgroundPath ? "worker" : "page";
        if (!extension) return;
        if (text.startsWith("+")) extension.noteCall();
        this.take(text.slice(1), place, extension, kind);
      },
    });
    this.session.onDocument((document, stage) => this.follow(document, stage));
    // Both functions go through `running` anew for each question, so an extension that starts or
    // ends later needs no new handler.
    this.session.onDocumentPolicy({
      concerns: (url) => this.shownIn(url).length > 0,
      change: (url, policy) => withOrigins(policy, this.shownIn(url)),
    });
  }

  /**
   * Only reads the folder. Nothing runs until the result is given to `registerLoadedExtension`.
   */
  bootstrapExtension(folder: string): Promise<LoadedExtension> {
    return readExtension(folder);
  }

  async registerLoadedExtension(loaded: LoadedExtension, access: SiteAccess, installedAt: number) {
    const { storageFolder, sessionValues } = this.options;
    // Session values are kept by id and version, in a map that comes from outside and so outlasts
    // an unloading. `abc 1.0` finds its values again after a restart, while `abc 1.1` begins with
    // none.
    const version = `${loaded.id} ${loaded.manifest.version}`;
    const values = sessionValues.get(version) ?? {};
    sessionValues.set(version, values);
    const extension = new RunningExtension(
      loaded as ReadExtension,
      storageFolder,
      values,
      access,
      installedAt,
      this.closed,
    );
    // Entered before the first wait below: from here on its files are served, and `openWorld` can
    // tell whether it was unloaded or replaced in the meantime.
    this.running.set(extension.id, extension);
    await this.calls.rules.add(extension);
    // Scripts that it had in open pages before can't be told from new ones in the same world.
    const start = ++lastStart;
    const openWorld = (name: string, kind: ContextKind, script: string) => {
      // It may have ended while its scripts were read.
      if (this.running.get(extension.id) !== extension) throw new Error("The extension has ended.");
      return this.session.openWorld({
        name: `${name} ${extension.id} ${start}`,
        script,
        // Pages of sites speak through the relay, which puts a mark before the JSON, as in the
        // extension's own pages. The other kinds send bare JSON, and cutting a sign from that
        // would break it.
        receive: (text, place) =>
          this.take(kind === "site" ? text.slice(1) : text, place, extension, kind),
      });
    };
    const { documents } = this;
    const { findFault } = this.background;
    const world = openWorld("extension", "content", await contextScript(extension, "content"));
    // Read ahead, because the function below has to return a world at once and can't wait for a
    // file. A world without messages gets an empty script.
    const withMessages = extension.has("userScripts") ? await contextScript(extension, "user") : "";
    await extension.begin(
      new ContentScripts(extension, world, documents, findFault),
      new UserScripts(extension, documents, findFault, (worldId, hasMessages) =>
        openWorld(`user ${worldId}`, "user", hasMessages ? withMessages : ""),
      ),
    );
    const { matches = [] } = extension.source.manifest.externally_connectable ?? {};
    if (matches.length > 0) {
      const relay = `(${runRelay})(${JSON.stringify(extension.id)})`;
      const script = await contextScript(extension, "site");
      const world = openWorld("site", "site", relay);
      extension.talkingSites = new TalkingSites(matches, this.closed, world, script);
    }
    // For a document that is not parsed yet, only the first step is made up for here. The second
    // comes when `follow` hears that it is parsed.
    for (const { document, isParsed } of this.documents.list()) {
      void this.catchUp(extension, document, isParsed);
    }
    this.calls.actions.begin(extension).catch(() => {});
    // Pages need its scripts, and whoever has a message for its worker waits for that.
    this.background.start(extension);
  }

  /**
   * Leaving `running` comes first: from then on `take` refuses its words, and a registration still
   * under way fails at its next `openWorld`. An unknown id does nothing, so a second call does no
   * harm. `forget` takes contexts out of the set that is being walked, which JavaScript allows.
   */
  unloadExtension(extensionId: string) {
    const extension = this.running.get(extensionId);
    if (!extension) return;
    this.running.delete(extensionId);
    this.calls.rules.remove(extensionId);
    extension.end();
    for (const name of [extensionId, `offscreen ${extensionId}`]) void this.background.remove(name);
    for (const context of extension.contexts) this.forget(context);
  }

  /**
   * An unknown id throws at once, but a failure while the access is being applied is only logged,
   * since the caller gets nothing to wait for.
   */
  setSiteAccess(extensionId: string, access: SiteAccess) {
    const extension = this.find(extensionId);
    extension.setAccess(access).catch(({ message }: Error) => {
      log({ level: "info", source: extension.source.name, message });
    });
  }

  /**
   * The tab is looked up first. Without one, the answer is that nothing opens, even for an
   * extension that does not run; with one, an unknown extension rejects.
   */
  async pressAction(extensionId: string, tabId: number, hasPanel: boolean) {
    const page = this.options.tabs.pageOf(tabId);
    const tab = page && this.options.tabs.of(page);
    if (!tab) return { popupUrl: null, opensPanel: false };
    return this.calls.pressAction(this.find(extensionId), tab, hasPanel);
  }

  /**
   * False for an address whose host is no running extension. An address that can't be parsed
   * throws.
   */
  mayLead(fromUrl: string, url: string): boolean {
    const extension = this.running.get(new URL(url).host);
    return extension !== undefined && mayShow(extension, url, fromUrl);
  }

  /** What runs would write again what has just gone. So all of it ends first, and the pages that are open begin anew. */
  async clearData(extensionId: string, runsAgain: boolean): Promise<string[]> {
    const extension = this.running.get(extensionId);
    const { storageFolder, sessionValues } = this.options;
    // Keys begin with the id, as registering writes them, so the values of its other versions go
    // too: both `abc 1.0` and `abc 1.1`.
    for (const version of [...sessionValues.keys()]) {
      if (version.startsWith(extensionId)) sessionValues.delete(version);
    }
    if (!extension) return clearStored(join(storageFolder, extensionId));
    // A copy, because unloading empties the set, and the pages among them are needed again at the
    // end.
    const contexts = [...extension.contexts];
    // A page's extension is found by its host, so after a new start words from an old page would
    // seem to belong to the new one. The mark on the place lets `take` refuse them still.
    for (const { place } of contexts) this.ended.add(place);
    this.unloadExtension(extensionId);
    const { origin } = new URL(extension.baseUrl);
    const ofSite = { origin, storageTypes: "all" };
    // What its pages keep by origin, such as IndexedDB, lies outside the extension's own storage
    // and needs this command. A failure does not keep the rest from being cleared.
    await this.background.send("Storage.clearDataForOrigin", ofSite).catch(() => {});
    const removed = await extension.storage.clear();
    if (runsAgain) {
      // The present counts as the time of installation, so sites that are open already are left
      // alone, as after a first install. The access to sites that the user chose is kept.
      await this.registerLoadedExtension(extension.source, extension.sites.access, Date.now());
      // Its button is as in the beginning.
      this.options.tellAction(extensionId);
    }
    const isOwnPage = ({ kind, place }: ExtensionContext) =>
      kind === "page" && place.document.parentFrameId === null;
    // Just top documents are reloaded, since for a frame this would reload the page around it.
    // Much has been waited for by now, so a page may be gone.
    for (const { page } of contexts.filter(isOwnPage)) if (!page.isDestroyed()) page.reload();
    return removed;
  }

  /**
   * Extensions are unloaded while the background is still open, because unloading removes their
   * pages from it.
   */
  dispose() {
    for (const id of [...this.running.keys()]) this.unloadExtension(id);
    // The next runtime answers for pages that stay open.
    for (const { document } of this.documents.list()) this.leaveRequests(document.page);
    this.session.onDocument(null);
    this.session.onDocumentPolicy(null);
    this.pages.close();
    this.background.close();
  }

  /** The origins of extensions that have something to show in pages there. */
  private shownIn(url: string): string[] {
    const showing = [...this.running.values()].filter((extension) => hasFilesFor(extension, url));
    return showing.map(({ baseUrl }) => new URL(baseUrl).origin);
  }

  private find(extensionId: string): RunningExtension {
    const extension = this.running.get(extensionId);
    if (!extension) throw new Error(`Extension ${extensionId} does not run`);
    return extension;
  }

  private async serve(request: SchemeRequest): Promise<Response> {
    const { host } = new URL(request.url);
    const { page, isDocument, isFramed } = request;
    // Waited for before the document is answered, so that its scripts don't send requests before
    // these are taken over, unless the time in `begin` runs out.
    if (page && isDocument && !isFramed) await this.takeRequests(page);
    // In a site's page it gets a process of its own.
    else if (page && isDocument) page.onForeignFrame ??= (frame) => begin(this.requestsOf(frame));
    const extension = this.running.get(host);
    if (extension) return serveExtension(extension, request);
    // The page that holds workers needs no more than an empty document. Any other host without a
    // running extension, such as one just unloaded, gets 404.
    const isBackground = host === backgroundHost;
    const headers = { "Content-Type": "text/html" };
    return new Response(isBackground ? "<!doctype html>" : null, {
      status: isBackground ? 200 : 404,
      headers,
    });
  }

  private follow(document: PageDocument, stage: DocumentStage) {
    if (stage === "gone") {
      this.documents.remove(document);
      // Contexts are kept by place, and several places may lie in one document, so the whole map
      // is searched.
      for (const context of this.contexts.values()) {
        if (context.place.document === document) this.forget(context);
      }
      return;
    }
    if (stage === "begun") this.documents.add(document);
    if (stage === "parsed") this.documents.noteParsed(document);
    const { protocol, host = "" } = URL.parse(document.url) ?? {};
    if (protocol === "chrome-extension:") {
      // A document that has gone meanwhile needs nothing more.
      if (stage === "begun" && this.running.has(host)) this.pages.enter(document).catch(() => {});
      return;
    }
    // A site's top document has taken the place of what the tab showed, so requests taken over for
    // an extension's page are let go.
    if (stage === "begun" && !document.parentFrameId) this.leaveRequests(document.page);
    const tab = this.options.tabs.of(document.page);
    if (!tab) return;
    for (const extension of this.running.values()) {
      if (stage === "begun" && !document.parentFrameId) {
        extension.sites.note(tab.id, document.url);
        this.calls.actions.leaveDocument(extension, tab.id);
      }
      if (stage === "begun") extension.talkingSites?.meet(document);
      this.calls.frames.tell(extension, document, stage, tab.id);
      // What stands above also reaches an extension that is still starting. Its scripts can't run
      // yet, and `registerLoadedExtension` makes up for them.
      if (!extension.hasBegun) continue;
      if (stage === "begun" && document.wasOpen) void this.catchUp(extension, document, false);
      else if (stage === "begun") void this.meet(extension, document, tab.id, false);
      else if (stage === "parsed") void this.finish(extension, document, tab.id);
    }
  }

  /** Starts take a while, and a page may have opened before the last extension runs. */
  private async catchUp(extension: RunningExtension, document: PageDocument, isParsed: boolean) {
    const tab = this.options.tabs.of(document.page);
    const isOfSite = !document.url.startsWith("chrome-extension:");
    if (!tab || !isOfSite) return;
    const met = actors.get(document);
    // Returning alone would not be enough: the entry may still hold true from the earlier meeting,
    // and `finish` would then run the second step. With false in its place, that does nothing.
    if (met?.has(extension.id)) return void met.set(extension.id, Promise.resolve(false));
    await this.meet(extension, document, tab.id, true);
    if (isParsed) await this.finish(extension, document, tab.id);
  }

  private async meet(
    extension: RunningExtension,
    document: PageDocument,
    tabId: number,
    isLate: boolean,
  ) {
    const met = actors.get(document) ?? new Map<string, Promise<boolean>>();
    actors.set(document, met);
    const acts = isLate ? hasOpenedSince(document, extension.installedAt) : Promise.resolve(true);
    // Stored before it is waited for. A document may be parsed while the question is still open,
    // and `finish` then finds this same promise and waits for the same answer, behind the scripts
    // of the first step.
    met.set(extension.id, acts);
    if (await acts) await this.runScripts(extension, document, "begun", tabId, isLate);
  }

  private async finish(extension: RunningExtension, document: PageDocument, tabId: number) {
    // Without an entry the extension has never met the document, and nothing runs.
    const acts = await actors.get(document)?.get(extension.id);
    if (acts) await this.runScripts(extension, document, "parsed", tabId);
  }

  private runScripts(
    extension: RunningExtension,
    ...run: Parameters<RunningExtension["runScripts"]>
  ): Promise<void> {
    // Callers up the line don't wait for the result, so an error that got through here would be a
    // rejection that nobody handles.
    return extension.runScripts(...run).catch((error: Error) => {
      log({ level: "info", source: extension.source.name, message: error.message });
    });
  }

  /** An extension's page in a tab asks other hosts too. */
  private async takeRequests(page: WebContents) {
    // One object serves a page as long as it shows extensions' pages: a second such document in
    // the same tab begins the same one again.
    const requests = this.requests.get(page) ?? this.requestsOf(page.debugger);
    this.requests.set(page, requests);
    await begin(requests);
  }

  private requestsOf(page: PageDebugger) {
    const { streamedAnswers } = this.options.host;
    return new OwnRequests(page, this.running, this.ownServers, streamedAnswers);
  }

  private leaveRequests(page: WebContents) {
    // `serve` sets this handler only where there is none, so it has to be emptied here, or a later
    // runtime would be left with the handler of this one.
    page.onForeignFrame = null;
    void this.requests.get(page)?.end();
    this.requests.delete(page);
  }

  /**
   * For scripts in sites, `extension` is the object that their world was opened for. Comparing it
   * with the entry in `running` also tells it from a later start under the same id.
   */
  private take(text: string, place: WorldPlace, extension: RunningExtension, kind: ContextKind) {
    const word = JSON.parse(text) as ContextWord;
    // Its scripts in open pages outlast it.
    if (this.running.get(extension.id) !== extension || this.ended.has(place)) {
      return refuseEnded(place, word);
    }
    const context = this.contexts.get(place) ?? this.open(place, extension, kind);
    const { messages } = this.calls;
    switch (word[0]) {
      case "ready":
        context.begin();
        if (kind !== "worker") return;
        // Worked out before the id is added: the first worker of `abc` passes true, the next one
        // false. Unloading does not take the id out, so a new registration in this runtime passes
        // false too.
        void extension.noteStart(!this.begun.has(extension.id));
        this.begun.add(extension.id);
        return;
      case "parsed":
        return extension.notePage(place.document.url);
      case "listen":
        // An event that this kind of context may not use is passed over without an answer.
        if (!extension.mayUse(word[1], kind)) return;
        context.listens.add(word[1]);
        // Asked for again with each listener, here and for idle, so `watch` has to bear repeated
        // calls.
        if (word[1] === "cookies.onChanged") this.calls.cookies.watch();
        if (word[1] === "idle.onStateChanged") this.calls.idle.watch();
        return;
      case "unlisten":
        return void context.listens.delete(word[1]);
      case "answer":
        return messages.takeAnswer(context, word[1], word[2], word[3]);
      case "refuse":
        return messages.refuse(context, word[1], word[2]);
      case "port-open":
        return void this.calls.connect(context, word[1], word[2]);
      case "port-message":
        return void messages.post(context, word[1], word[2]);
      case "port-close":
        return void messages.close(context, word[1]);
      case "call": {
        // The id goes back as it came, since answers may overtake each other: `["call", 7, …]`
        // gets `["answer", 7, …]` or `["failure", 7, …]`. Of an error, only its message is sent.
        const [, id, type, values] = word;
        this.calls.answer(context, type, values).then(
          // What is undefined would arrive as null.
          (value) =>
            value === undefined ? context.send("answer", id) : context.send("answer", id, value),
          (error: Error) => context.send("failure", id, error.message),
        );
      }
    }
  }

  /**
   * Entered twice: by place, to find it for the next word, and with its extension, to end it on
   * unloading. `forget` must undo both.
   */
  private open(place: WorldPlace, extension: RunningExtension, kind: ContextKind) {
    const context = new ExtensionContext(extension, kind, place);
    this.contexts.set(place, context);
    extension.contexts.add(context);
    return context;
  }

  private forget(context: ExtensionContext) {
    this.contexts.delete(context.place);
    context.extension.contexts.delete(context);
    this.calls.messages.end(context);
  }
}

function begin(requests: OwnRequests): Promise<unknown> {
  // The race only ends the waiting: when the time is up first, taking over the requests goes on
  // behind the open page. `unref` keeps the timer from holding up the end of the program.
  const late = new Promise((resolve) => setTimeout(resolve, longestWaitMs).unref());
  return Promise.race([requests.begin(), late]);
}

/** As Chrome answers scripts whose extension has ended, or begun anew. */
function refuseEnded(place: WorldPlace, word: ContextWord) {
  // Just the two words that open something are answered, under the id they came with, so that a
  // call fails and a port closes instead of hanging. Others are dropped.
  const message = "Extension context invalidated.";
  if (word[0] === "call") answerPlace(place, ["failure", word[1], message]);
  if (word[0] === "port-open") answerPlace(place, ["port-close", word[1], message]);
}

/** As the user installs an extension, it leaves open pages alone: extensions expect that. */
async function hasOpenedSince(document: PageDocument, time: number): Promise<boolean> {
  // Both times are milliseconds since 1970. With an install time of 2000, a page from 1500 is left
  // alone and one from 2500 is not. A time of 0 gives true without asking the page, and a page
  // that can't be asked counts as opened at 0, so as too old for any later time.
  const openedAt = time > 0 && (await document.run("performance.timeOrigin").catch(() => 0));
  return Number(openedAt) >= time;
}
