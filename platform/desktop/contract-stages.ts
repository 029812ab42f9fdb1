import { createContext, runInContext } from "node:vm";
import { expect, vi } from "vitest";
import type { DesktopHost, HostOptions, KeyPress, PageOptions, WebContents } from "./contract.ts";
import { startChromiumHost } from "./index.ts";
import { Memory } from "./memory/host.ts";

/** A host for the suite, with the hand of the user and of the system where a case needs one. */
export interface Stage {
  host: DesktopHost;
  /** Called for each page before it loads anything. */
  prepare(page: WebContents, options: PageOptions): void;
  /** Ends the page's process from outside. */
  kill(page: WebContents): void | Promise<void>;
  press(page: WebContents, key: KeyPress): Promise<void>;
  /** Chooses from the menu that comes next; null closes it. */
  choose(label: string | null): void;
  /** The folder that the user picks in the dialog that comes next; null cancels. */
  pick(path: string | null): void;
}

/**
 * Pages have no content in memory. Here each gets a small world of its own instead, which begins
 * with its document and holds what the bridge script exposes; scripts of the suite run in it.
 */
export function memoryStage(options: HostOptions): Stage {
  const host = new Memory(options);
  const worlds = new WeakMap<WebContents, object>();
  host.answers.script = async (page, code) => {
    const answer = await runInContext(code, worlds.get(page) ?? {});
    return structuredClone(answer);
  };
  return {
    host,
    prepare(page, { bridge = "" }) {
      page.on("did-navigate", () => {
        const world: Record<string, unknown> = createContext({});
        worlds.set(page, world);
        const expose = (name: string, value: unknown) => {
          world[name] = value;
        };
        new Function("transport", "expose", bridge)(host.transportOf(page), expose);
      });
    },
    kill: (page) => host.fire(page, "render-process-gone", { reason: "killed", exitCode: 9 }),
    press: async (page, key) => host.fire(host.keys, "key", page, key),
    choose(label) {
      host.answers.menu = (items) => items.find((item) => item.label === label) ?? null;
    },
    pick(path) {
      const answer = { canceled: path === null, filePaths: path === null ? [] : [path] };
      host.answers.open.push(answer);
    },
  };
}

/** Real pages in Chromium. */
export function chromiumStage(options: HostOptions): Stage {
  const host = startChromiumHost(options);
  return {
    host,
    prepare() {},
    async kill(page) {
      await vi.waitFor(() => expect(page.getOSProcessId()).toBeGreaterThan(0), 5000);
      process.kill(page.getOSProcessId(), "SIGKILL");
    },
    async press() {
      throw new Error("not yet");
    },
    choose() {},
    pick() {},
  };
}
