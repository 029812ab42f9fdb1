import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type {
  App,
  AppEvents,
  BridgeTransport,
  DesktopHost,
  Display,
  HostOptions,
  KeyPress,
  Keys,
  MenuItem,
  OpenDialogResult,
  PageDebugger,
  PageEvents,
  PageQuestion,
  Pointer,
  Rest,
  SaveDialogResult,
  SchemeRequest,
  Screen,
  UpdateEvents,
  UpdateFeed,
  WebContents,
  Window,
  WindowEvents,
  WindowOpenHandler,
  WindowOpenRequest,
} from "../contract.ts";
import { DownloadFolder } from "../download-folder.ts";
import { DownloadedFile } from "../downloaded-file.ts";
import { Focus } from "../focus.ts";
import { images } from "../images.ts";
import { IpcRegistry } from "../ipc-registry.ts";
import { MemoryApp } from "./app.ts";
import { MemoryClock } from "./clock.ts";
import { MemoryDialogs } from "./dialogs.ts";
import { MemoryKeys } from "./keys.ts";
import { MemoryMenus } from "./menus.ts";
import type { Call, NotedEmitter } from "./noted.ts";
import type { MemoryPage } from "./page.ts";
import { MemoryScreen } from "./screen.ts";
import { type MemorySession, MemorySessions } from "./session.ts";
import { MemorySystem } from "./system.ts";
import { MemoryUpdates } from "./updates.ts";
import type { MemoryWindow } from "./window.ts";
import { MemoryWindows } from "./windows.ts";

/** The host without a browser: what a test sees and steers beside what the shell does. */
export interface MemoryHost extends DesktopHost {
  updates: UpdateFeed;
  clock: MemoryClock;
  answers: MemoryAnswers;
  displays: Display[];
  cursor: Pointer;
  rest: Rest;
  /** Every call that the shell made, in order; those of `ipc` and `images` show by their effect. */
  readonly calls: Call[];
  /** Lets an event happen; the host's own answers follow it. */
  fire: FireEvent;
  /** The page's end of the calls, to run a bridge script with. */
  transportOf(page: WebContents): BridgeTransport;
  /** The page's own document asks for an address of a private scheme, unless the request says otherwise. */
  request(page: WebContents, request: Partial<SchemeRequest> & { url: string }): Promise<Response>;
  /** The page asks for something, and the shell's handler answers. */
  askForWindow(
    page: WebContents,
    request: Omit<WindowOpenRequest, "openerUrl">,
  ): ReturnType<WindowOpenHandler>;
  askPermission(
    page: WebContents,
    origin: string,
    permission: string,
    isShared?: boolean,
  ): Promise<boolean>;
  /** Its own document wants to load something from the web. Answers whether that comes. */
  load(page: WebContents, request: { url: string; type: string }): Promise<boolean>;
  /** The page saves a file with this text. The test says by `receive` and `end` how it comes. */
  download(page: WebContents, url: string, fileName: string, text?: string): DownloadedFile;
}

interface FireEvent {
  <Name extends keyof AppEvents>(app: App, name: Name, ...values: AppEvents[Name]): void;
  <Name extends keyof WindowEvents>(window: Window, name: Name): void;
  <Name extends keyof PageEvents>(page: WebContents, name: Name, ...values: PageEvents[Name]): void;
  (screen: Screen, name: "display-metrics-changed"): void;
  /** The page gets the key, if the rule lets it. */
  (keys: Keys, name: "key", page: WebContents, key: KeyPress): void;
  (pageDebugger: PageDebugger, name: "message", method: string, params: unknown): void;
  <Name extends keyof UpdateEvents>(
    updates: UpdateFeed,
    name: Name,
    ...values: UpdateEvents[Name]
  ): void;
}

/** What the user chooses, and what pages answer. */
export interface MemoryAnswers {
  /** Dialogs take the next one; without any the user cancels. */
  open: OpenDialogResult[];
  save: SaveDialogResult[];
  menu(items: MenuItem[]): MenuItem | null;
  /** Whether the user lets the program do what it asks over a page. */
  agrees(question: string): boolean;
  /** What pages ask by `alert` and the like, one after the other. */
  questions: PageQuestion[];
  script(page: WebContents, code: string): unknown;
  protocol(page: WebContents, method: string, params: object): unknown;
}

const defaults: HostOptions = {
  name: "Program",
  version: "1.0.0",
  isPackaged: true,
  appPath: "/program",
  resourcesPath: "/program/resources",
  argv: [],
};

/** What the parts of the twin share. */
export class Memory implements MemoryHost {
  readonly calls: Call[] = [];
  /** The windows that wait for a view. */
  readonly openedWindows = new Set<string>();
  readonly clock = new MemoryClock();
  readonly answers: MemoryAnswers = {
    open: [],
    save: [],
    menu: () => null,
    agrees: () => false,
    questions: [],
    script: () => undefined,
    protocol: () => ({}),
  };
  displays: Display[] = [
    {
      bounds: { x: 0, y: 0, width: 1920, height: 1080 },
      workArea: { x: 0, y: 0, width: 1920, height: 1040 },
    },
  ];
  cursor: Pointer = { x: 0, y: 0 };
  rest: Rest = { ms: 0, isCovered: false };

  readonly pages = new Set<MemoryPage>();
  readonly focus = new Focus<MemoryWindow, MemoryPage>();
  private lastId = 0;

  readonly app: MemoryApp;
  readonly ipc = new IpcRegistry();
  readonly images = images;
  readonly dialogs = new MemoryDialogs(this);
  readonly keys = new MemoryKeys(this);
  readonly menus = new MemoryMenus(this);
  readonly screen = new MemoryScreen(this);
  readonly sessions = new MemorySessions(this.calls);
  readonly system = new MemorySystem(this.calls);
  readonly updates = new MemoryUpdates(this.calls);
  readonly windows = new MemoryWindows(this);
  readonly savedFiles: DownloadFolder;
  readonly streamedAnswers = { offer: () => "" };

  constructor(options: Partial<HostOptions> = {}) {
    this.app = new MemoryApp(this, { ...defaults, ...options });
    this.savedFiles = new DownloadFolder(this.app);
  }

  nextId() {
    return ++this.lastId;
  }

  readonly fire: FireEvent = (target: object, name: string, ...values: unknown[]) => {
    (target as NotedEmitter<Record<string, unknown[]>>).fire(name, ...values);
  };

  transportOf(page: WebContents) {
    return (page as MemoryPage).transport;
  }

  request(page: WebContents, request: Partial<SchemeRequest> & { url: string }) {
    return (page.session as MemorySession).answer({ page, ...request });
  }

  askForWindow(page: WebContents, request: Omit<WindowOpenRequest, "openerUrl">) {
    return (page as MemoryPage).askForWindow({ ...request, openerUrl: page.getURL() });
  }

  async askPermission(page: WebContents, origin: string, permission: string, isShared?: boolean) {
    const request = { page, origin, permission, isShared };
    return (page.session as MemorySession).decidePermission(request);
  }

  async load(page: WebContents, request: { url: string; type: string }) {
    const by = { page, isMainFrame: true, documentUrl: page.getURL() };
    const { requestRule } = page.session as MemorySession;
    return (await requestRule?.({ method: "GET", ...request, ...by })) !== true;
  }

  download(page: WebContents, url: string, fileName: string, text = "") {
    const folder = this.savedFiles;
    const id = `download-${this.nextId()}`;
    mkdirSync(folder.path, { recursive: true });
    writeFileSync(join(folder.path, id), text);
    const named = { id, url, fileName };
    const isPrivate = (page.session as MemorySession).isInMemory;
    const file = new DownloadedFile(named, folder, () => void file.end(false), isPrivate);
    (page as MemoryPage).fire("download", file);
    return file;
  }
}

export function createMemoryHost(options: Partial<HostOptions> = {}): MemoryHost {
  return new Memory(options);
}
