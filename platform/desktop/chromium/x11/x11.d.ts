/** The part of the X11 client that is used here. Requests take their answer as a last function. */
declare module "x11" {
  type Answer = (error: Error | null, answer: unknown) => void;

  export interface Requests {
    [request: string]: (...values: unknown[]) => void;
  }

  /** What an event has depends on its name. */
  export interface XEvent {
    name: string;
    /** The window that the event was selected on. */
    wid: number;
    /** The same for events that have the changed window in `wid`. */
    event?: number;
    /** The changed window where `wid` is the one that the event was selected on. */
    wid1?: number;
    /** The window manager leaves such a window alone. */
    overrideRedirect?: boolean | number;
    atom?: number;
    /** Of what the user does. */
    time: number;
    x: number;
    y: number;
    /** Of the pointer, on the screen. */
    rootx: number;
    rooty: number;
    width: number;
    height: number;
    mode: number;
    /** Of keys pressed anywhere, which key. */
    detail: number;
    /** The device that tells of it, and the one that the user has pressed it on. */
    deviceId: number;
    sourceId: number;
    keycode: number;
    /** What of a keyboard has changed. */
    request: number;
    buttons: number;
    /** Of what one program tells another. */
    data?: number[];
  }

  export interface Client {
    on(event: "event", listener: (event: XEvent) => void): void;
    on(event: "error" | "end", listener: (error?: Error) => void): void;
    off(event: "event", listener: (event: XEvent) => void): void;
    AllocID(): number;
    require(extension: string, answer: (error: Error | null, extension: Requests) => void): void;
  }

  export interface Display {
    client: Client & Requests;
    resource_mask: number;
    screen: { root: number; root_depth: number; pixel_width: number; pixel_height: number }[];
  }

  export function createClient(answer: (error: Error | null, display: Display) => void): void;
  export const eventMask: Record<string, number>;
}
