import type { PageRequest, RequestDecision } from "../../contract.ts";
import type { RequestingFrame } from "./sign-in.ts";

interface FetchEvent extends Event {
  /** 0 is the page's own. */
  frameId: number;
  request: { id: string; url: string; method: string; type: string };
  redirect(url: string): void;
}

type Decide = (request: Pick<PageRequest, "url" | "type" | "documentUrl">) => RequestDecision;

export type FetchRefusal = Omit<PageRequest, "page">;

export interface FetchGate {
  /** Before the frame loads anything. */
  follow(frame: RequestingFrame): void;
  /** Of the last `FetchRule`. */
  make?(data: Uint8Array): Decide;
  /** Answers true, as the next one does. */
  learn(data: Uint8Array): true;
  /** Null lets the partition's pages fetch everything. */
  set(partition: string, allowedHosts: string[] | null): true;
}

/**
 * Runs in the host page, and decides on what the scripts of pages fetch. What is sent stays where it is meanwhile: with a
 * request that waits for the program Chromium would tell all of it.
 */
export function installFetchGate(standInPath: string) {
  let decide: Decide = () => false;
  const allowed = new Map<string, string[]>();
  const stops = new WeakMap<RequestingFrame, () => void>();

  const hostOf = (url: string) => URL.parse(url)?.hostname ?? "";

  const follow = (frame: RequestingFrame) => {
    if (!allowed.has(frame.partition) || stops.has(frame)) return;
    const intercept = (options: object) =>
      frame.request.createWebRequestInterceptor({ urlPatterns: ["*://*/*"], ...options });
    const documents = intercept({ resourceTypes: ["sub_frame"] });
    // The latter has what a page loads ahead.
    const resourceTypes = ["xmlhttprequest", "other"];
    const fetches = intercept({ resourceTypes, blocking: true });
    /** Requests on their way to a stand-in. */
    const led = new Set<string>();
    /** Of embedded documents, by their frames. */
    const addresses = new Map<number, string>();
    const note = (event: Event) => {
      const { frameId, request } = event as FetchEvent;
      addresses.set(frameId, request.url);
    };
    const forget = () => addresses.clear();
    const check = (event: Event) => {
      const { frameId, request, redirect } = event as FetchEvent;
      const { id, url, method, type } = request;
      if (new URL(url).pathname.startsWith(standInPath)) {
        // A site may be made to ask for one itself, by a link with a stranger's words in it.
        if (!led.delete(id)) event.preventDefault();
        return;
      }
      const page = (frame as unknown as HTMLIFrameElement).src;
      const documentUrl = addresses.get(frameId) ?? page;
      // The program's own pages, and those of extensions, ask for what they need.
      if (hostOf(documentUrl).endsWith(".invalid")) return;
      if (allowed.get(frame.partition)?.includes(hostOf(page))) return;
      const decision = decide({ url, type, documentUrl });
      const standIn = typeof decision === "object" && decision.redirectUrl;
      // For all else the program has one.
      if (!decision || (standIn && type === "other")) return;
      // Chromium leads no `fetch` to a `data:` address.
      if (standIn) {
        led.add(id);
        redirect.call(event, new URL(standInPath + encodeURIComponent(standIn), url).href);
      } else event.preventDefault();
      const isMainFrame = frameId === 0;
      const detail: FetchRefusal = { url, method, type, documentUrl, isMainFrame };
      frame.dispatchEvent(new CustomEvent("refuses", { detail }));
    };
    documents.addEventListener("responsestarted", note);
    fetches.addEventListener("beforerequest", check);
    frame.addEventListener("arrives", forget);
    const stop = () => {
      documents.removeEventListener("responsestarted", note);
      fetches.removeEventListener("beforerequest", check);
      frame.removeEventListener("arrives", forget);
      stops.delete(frame);
    };
    stops.set(frame, stop);
    frame.addEventListener("removed", stop, { once: true });
  };

  const gate: FetchGate = {
    follow,
    learn(data) {
      if (gate.make) decide = gate.make(data);
      return true;
    },
    set(partition, allowedHosts) {
      if (allowedHosts) allowed.set(partition, allowedHosts);
      else allowed.delete(partition);
      for (const frame of document.querySelectorAll<RequestingFrame>("controlledframe")) {
        if (frame.partition !== partition) continue;
        if (allowedHosts) follow(frame);
        else stops.get(frame)?.();
      }
      return true;
    },
  };
  Object.assign(globalThis, { fetchGate: gate });
}
