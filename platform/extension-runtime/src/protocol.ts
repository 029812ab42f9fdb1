/** Of the page that workers and hidden pages lie in. It is no extension's id. */
export const backgroundHost = "background";

/** Below it lie the runtime's own scripts, at the address of each extension. */
export const runtimePath = "/_runtime/";

/** Of the page that a worker belongs to. */
export const backgroundPath = `${runtimePath}background.html`;

/** What a context of an extension is told of it before it runs. */
export interface ExtensionInfo {
  id: string;
  /** With a slash at its end. */
  baseUrl: string;
  manifest: Record<string, unknown>;
  /** By their names in lower case. */
  messages: Record<string, LocaleMessage>;
  language: string;
  kind: ContextKind;
  namespaces: string[];
}

/** "user" is a script of the extension's users, and "site" a page that may talk to the extension. */
export type ContextKind = "worker" | "page" | "content" | "user" | "site";

export interface LocaleMessage {
  message: string;
  placeholders?: Record<string, { content: string }>;
}

/** From a context to the runtime. Which extension it is, and where, the runtime knows by itself. */
export type ContextWord =
  /** Its first scripts have run. */
  | ["ready"]
  /** All scripts have run that a page has of its own. */
  | ["parsed"]
  | ["call", id: number, type: string, values: unknown[]]
  | ["listen", event: string]
  | ["unlisten", event: string]
  /** To an event that asks. Without `hasAnswer` none of its listeners will give one. */
  | ["answer", askId: number, hasAnswer: boolean, value?: unknown]
  | ["refuse", askId: number, message: string]
  | ["port-open", portId: string, target: PortTarget]
  | ["port-message", portId: string, message: unknown]
  | ["port-close", portId: string];

/** From the runtime to a context. */
export type RuntimeWord =
  | ["answer", id: number, value?: unknown]
  | ["failure", id: number, message: string]
  | ["event", event: string, values: unknown[]]
  | ["ask", askId: number, event: string, values: unknown[]]
  | ["port-open", portId: string, event: string, name: string, sender: unknown]
  | ["port-message", portId: string, message: unknown]
  | ["port-close", portId: string, error?: string];

export interface PortTarget {
  name: string;
  /** Another extension; else the own one. */
  extensionId?: string;
  tabId?: number;
  frameId?: number;
  documentId?: string;
  /** A program of this machine. */
  application?: string;
}
