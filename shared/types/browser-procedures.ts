import type {
  BrowserResult,
  ConsoleLine,
  EditAction,
  EngineTabIdentity,
  EngineTabStatus,
  FindResult,
  FrameValue,
  NetworkRequest,
  PagePoint,
  PageQuestion,
  PageScript,
  Press,
  SavedPageFile,
  TabHistory,
} from "./browser-engine.ts";
import type { PanelRect } from "./overlay.ts";

/** What pages, and the program of this device, have the shell do with web pages: by name, what they send and get. */
export interface BrowserProcedures {
  /** Settles in which window the tab opens. It comes before `create`. */
  "browser.product.tab.prepare": Procedure<NewBrowserTab, PreparedTab>;
  "browser.product.tab.move": OnTab<{ browserWindowId: string }>;

  "browser.engine.lifecycle.create": OnTab<
    {
      url: string;
      history?: TabHistory;
      documentStartScripts?: string[];
      isByAgent?: boolean;
      zoomLevel?: number;
    },
    EngineTabStatus
  >;
  "browser.engine.lifecycle.list": Procedure<{ sessionId?: string }, EngineTabStatus[]>;
  "browser.engine.lifecycle.status": OnTab<undefined, EngineTabStatus>;
  "browser.engine.lifecycle.show": OnTab;
  "browser.engine.lifecycle.hide": OnTab;
  /** Gives the page the keyboard. */
  "browser.engine.lifecycle.focus": OnTab;
  "browser.engine.lifecycle.discard": OnTab;
  "browser.engine.lifecycle.destroy": OnTab;

  "browser.engine.navigation.navigate": OnTab<{ url: string; isRetry?: boolean }, EngineTabStatus>;
  "browser.engine.navigation.back": OnTab<{ discard?: boolean }, EngineTabStatus>;
  "browser.engine.navigation.forward": OnTab<{ discard?: boolean }, EngineTabStatus>;
  "browser.engine.navigation.reload": OnTab<
    { discard?: boolean; isRetry?: boolean },
    EngineTabStatus
  >;
  "browser.engine.navigation.stop": OnTab<undefined, EngineTabStatus>;

  "browser.engine.page.runScript": OnTab<PageScript, unknown>;
  "browser.engine.page.runInFrames": OnTab<{ script: string }, FrameValue[]>;
  "browser.engine.page.insertCss": OnTab<{ css: string }>;
  "browser.engine.page.click": OnTab<PagePoint & Partial<Press>>;
  "browser.engine.page.hover": OnTab<PagePoint>;
  "browser.engine.page.drag": OnTab<{ from: Point; to: Point; frameId?: string }>;
  "browser.engine.page.typeText": OnTab<{ text: string; frameId?: string }, boolean>;
  "browser.engine.page.pressKeys": OnTab<{ keys: string[]; frameId?: string }>;
  "browser.engine.page.attachUpload": OnTab<{ script: string; paths: string[]; frameId?: string }>;
  "browser.engine.page.interrupt": OnTab;
  "browser.engine.page.editAction": OnTab<{ action: EditAction }>;
  "browser.engine.page.setZoom": OnTab<{ level: number }>;
  "browser.engine.page.getZoom": OnTab<undefined, number>;
  "browser.engine.page.setAudioMuted": OnTab<{ muted: boolean }>;
  "browser.engine.page.openDevTools": OnTab;
  "browser.engine.page.toggleDevTools": OnTab;
  "browser.engine.page.exitFullscreen": OnTab;
  "browser.engine.page.asksBeforeLeaving": OnTab<
    { comesBack?: boolean; ignoresCalls?: boolean } | undefined,
    boolean | null
  >;

  "browser.engine.capture.screenshot": OnTab<
    { rect?: PanelRect; frameId?: string },
    { bytes: EncodedBytes; width: number; height: number }
  >;
  "browser.engine.capture.pdf": OnTab<{ landscape?: boolean }, { bytes: EncodedBytes }>;

  "browser.engine.observe.console": OnTab<undefined, ConsoleLine[]>;
  "browser.engine.observe.recordNetwork": OnTab<undefined, undefined>;
  "browser.engine.observe.readNetwork": OnTab<undefined, NetworkRequest[]>;
  "browser.engine.host.question": OnTab<undefined, PageQuestion | null>;
  "browser.engine.host.answerQuestion": OnTab<
    { accept: boolean; text?: string },
    PageQuestion | null
  >;

  "browser.engine.files.download": OnTab<{ url: string }, SavedPageFile>;

  "browser.engine.find.start": OnTab<{ query: string }, FindResult>;
  "browser.engine.find.navigate": OnTab<{ forward: boolean }, FindResult>;
  "browser.engine.find.clear": OnTab;

  /** Ends the operation that has this tab and `operationId`. */
  "browser.engine.operation.cancel": OnTab;
}

export type BrowserProcedure = keyof BrowserProcedures;

interface Procedure<Params, Value> {
  params: Params;
  answer: BrowserResult<Value>;
}

/** The arguments of an operation stand in `input`. */
type OnTab<Input = undefined, Value = undefined> = Procedure<
  EngineTabIdentity & (Input extends undefined ? { input?: undefined } : { input: Input }),
  Value
>;

export interface NewBrowserTab extends EngineTabIdentity {
  spaceId: string;
  /** "incognito-…" is kept in memory, "persist:…" on disk. Unless given, that of the profile. */
  partition?: string;
  /** Unless given, a window that shows the space. */
  browserWindowId?: string;
}

/** A tab that is open already keeps its profile, whichever the caller has named. */
export interface PreparedTab extends Pick<NewBrowserTab, "sessionId" | "profileId" | "spaceId"> {
  partition: string;
  browserWindowId: string;
}

type Point = Pick<PagePoint, "x" | "y">;

/** As they cross the line to the program of this device. */
export interface EncodedBytes {
  /** Base64. */
  __tovaneRpcBytes: string;
}
