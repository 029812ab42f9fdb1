import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createContext, runInContext } from "node:vm";
import { expect, vi } from "vitest";
import { fromPageUrl, toPageUrl } from "#shared/url/scheme-url.ts";
import { scriptOf } from "./chromium/pages/injected.ts";
import type { ChromiumWindow } from "./chromium/windows/window.ts";
import type {
  DesktopHost,
  HostOptions,
  KeyPress,
  PageOptions,
  WebContents,
  Window,
} from "./contract.ts";
import { startChromiumHost } from "./index.ts";
import { Memory } from "./memory/host.ts";

/** A busy machine takes its time. */
export const busyMs = 10_000;

/** A host for the suite, with the hand of the user and of the system where a case needs one. */
export interface Stage {
  host: DesktopHost;
  /** Called for each page before it loads anything. */
  prepare(page: WebContents, options: PageOptions): void;
  /** Ends the page's process from outside. */
  kill(page: WebContents): void | Promise<void>;
  /** The page follows a link of its own. */
  leave(page: WebContents, url: string): Promise<void>;
  /** Presses a key and releases it. */
  press(
    page: WebContents,
    key: Omit<KeyPress, "type" | "isMainFrame" | "isEditable">,
  ): Promise<void>;
  /** Chooses from the menu that opens next in the window; null closes it. */
  choose(window: Window, label: string | null): void | Promise<void>;
  /** Asks for a file, and the user picks this one; null cancels. */
  pick<Result>(path: string | null, ask: () => Promise<Result>): Promise<Result>;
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
        const fetch = (url: string) => host.request(page, { url: fromPageUrl(url) });
        const world: Record<string, unknown> = createContext({ Uint8Array, fetch });
        worlds.set(page, world);
        const expose = (name: string, value: unknown) => {
          world[name] = value;
        };
        new Function("transport", "expose", bridge)(host.transportOf(page), expose);
      });
    },
    kill: (page) => host.fire(page, "render-process-gone", { reason: "killed", exitCode: 9 }),
    async leave(page, url) {
      let isPrevented = false;
      host.fire(page, "will-navigate", url, () => {
        isPrevented = true;
      });
      if (!isPrevented) await page.loadURL(url);
    },
    async press(page, pressed) {
      const key = { ...pressed, isMainFrame: true, isEditable: false };
      const { seen } = worlds.get(page) as { seen: string[] };
      if (host.keys.fire("key", page, { ...key, type: "keyDown" })) seen.push(key.key);
      host.keys.fire("key", page, { ...key, type: "keyUp" });
    },
    choose(_window, label) {
      host.answers.menu = (items) => items.find((item) => item.label === label) ?? null;
    },
    pick(path, ask) {
      const canceled = path === null;
      host.answers.open = [{ canceled, filePaths: canceled ? [] : [path] }];
      host.answers.save = [canceled ? { canceled } : { canceled, filePath: path }];
      return ask();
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
      await vi.waitFor(() => expect(page.getOSProcessId()).toBeGreaterThan(0), busyMs);
      process.kill(page.getOSProcessId(), "SIGKILL");
    },
    async leave(page, url) {
      await page.executeJavaScript(`void (location.href = ${JSON.stringify(toPageUrl(url))})`);
    },
    async press(page, { key, code, alt, control, meta, shift }) {
      page.focus();
      await vi.waitFor(
        async () => expect(await page.executeJavaScript("document.hasFocus()")).toBe(true),
        busyMs,
      );
      if (!options.headless) {
        const held = [alt && "alt", control && "ctrl", meta && "super", shift && "shift"];
        const chord = [...held.filter(Boolean), code.replace(/^(Key|Digit)/, "").toLowerCase()];
        execFileSync("xdotool", ["key", chord.join("+")]);
        return;
      }
      const modifiers = Number(alt) + 2 * Number(control) + 4 * Number(meta) + 8 * Number(shift);
      page.debugger.attach();
      for (const type of ["keyDown", "keyUp"]) {
        await page.debugger.send("Input.dispatchKeyEvent", { type, key, code, modifiers });
      }
      page.debugger.detach();
    },
    async choose(window, label) {
      const { link } = window as ChromiumWindow;
      const script = scriptOf((text) => {
        const items = document.querySelectorAll<HTMLElement>(".menu [role=menuitem]");
        const item = Array.from(items).find(({ textContent }) => textContent === text);
        if (text === null) document.querySelector(".menu")?.dispatchEvent(new Event("close"));
        item?.click();
        return items.length > 0;
      }, label);
      await vi.waitFor(async () => expect(await link.evaluate(script)).toBe(true), busyMs);
    },
    pick(path, ask) {
      // A program in place of the real dialog, which nobody could click.
      const folder = mkdtempSync(join(tmpdir(), "zenity-"));
      const answer = path === null ? "exit 1" : `echo '${path}'`;
      writeFileSync(join(folder, "zenity"), `#!/bin/sh\n${answer}\n`, { mode: 0o755 });
      const { PATH } = process.env;
      process.env.PATH = `${folder}:${PATH}`;
      return ask().finally(() => {
        process.env.PATH = PATH;
        rmSync(folder, { recursive: true });
      });
    },
  };
}
