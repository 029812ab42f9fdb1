import type { Protocol } from "devtools-protocol";
import { schemeUrl } from "../../../shared/url/scheme-url.ts";
import type { DesktopHost, View, WebContents } from "../../desktop/contract.ts";
import { log } from "./logger.ts";
import { backgroundHost, backgroundPath } from "./protocol.ts";
import type { RunningExtension } from "./running-extension.ts";

/** After it the next worker begins all the same. */
const longestTurnMs = 1000;

/** Before an extension runs again whose process has ended. */
const restartMs = 1000;

/** Before the log names the process: to find it takes Chromium as long as a page does, and the start of the program can do without. */
const namingMs = 10_000;

/** The page that nobody sees, in which the workers of a partition's extensions run. */
export class BackgroundPage {
  private view: View | null = null;
  private loaded: Promise<void> = Promise.resolve();
  private isClosed = false;
  /** Extensions whose workers are yet to begin. */
  private readonly waiting = new Set<RunningExtension>();
  private isStarting = false;
  private readonly shown = new Set<string>();

  constructor(
    private readonly host: DesktopHost,
    private readonly partition: string,
    private readonly extensions: ReadonlyMap<string, RunningExtension>,
  ) {}

  /** Its worker begins when those that wait already have begun, and anew if it runs. */
  start(extension: RunningExtension) {
    if (!extension.hasWorker) return;
    extension.expectStart();
    this.waiting.add(extension);
    this.open();
    void this.startWaiting();
  }

  /** Somebody waits for its worker. */
  async whenStarted(extension: RunningExtension): Promise<void> {
    if (this.waiting.delete(extension)) {
      const others = [...this.waiting];
      this.waiting.clear();
      for (const one of [extension, ...others]) this.waiting.add(one);
      // The window may be newer than the wish to start it.
      this.open();
      void this.startWaiting();
    }
    await extension.started;
  }

  /** Puts a page into a frame of its own, in place of that with the same name. */
  async show(name: string, address: string) {
    this.shown.add(name);
    this.open();
    await this.loaded;
    const show = (id: string, src: string) => {
      document.getElementById(id)?.remove();
      document.body.append(Object.assign(document.createElement("iframe"), { id, src }));
    };
    await this.run(show, name, address);
  }

  has(name: string): boolean {
    return this.shown.has(name);
  }

  async remove(name: string) {
    this.shown.delete(name);
    await this.run((id) => document.getElementById(id)?.remove(), name);
  }

  /** Chromium's own protocol, for the partition's storage. */
  async send(method: string, params: object): Promise<unknown> {
    this.open();
    if (!this.view) throw new Error("No window is open.");
    await this.loaded;
    return this.view.page.debugger.send(method, params);
  }

  /** What keeps a text from being a script, as Chromium reads it. One that nobody could read might leave its block. */
  readonly findFault = async (expression: string): Promise<string | null> => {
    // All go at once, so that no other question comes between.
    const answers = Promise.all([
      this.send("Runtime.enable", {}),
      this.send("Runtime.compileScript", { expression, sourceURL: "", persistScript: false }),
      this.send("Runtime.disable", {}),
    ]);
    const [, answer] = await answers.catch(() => []);
    if (!answer) return "It could not be checked.";
    const { exceptionDetails } = answer as Protocol.Runtime.CompileScriptResponse;
    return exceptionDetails
      ? (exceptionDetails.exception?.description ?? exceptionDetails.text)
      : null;
  };

  close() {
    this.isClosed = true;
    this.view?.page.close();
  }

  /** Without a window it waits for the next one. */
  open() {
    if (this.view || this.isClosed) return;
    const window = this.host.windows.all().find((one) => !one.isDestroyed());
    if (!window) return;
    const view = this.host.windows.createView(window, {
      role: "extensions",
      partition: this.partition,
    });
    this.view = view;
    const { page } = view;
    const reopen = (delay: number) => {
      if (this.view !== view) return;
      this.view = null;
      this.shown.clear();
      for (const extension of this.extensions.values()) extension.expectStart();
      setTimeout(() => {
        for (const extension of this.extensions.values()) this.start(extension);
      }, delay);
    };
    page.on("destroyed", () => reopen(0));
    const fail = (message: string) => {
      if (this.view !== view) return;
      log({ level: "warn", source: "background", message });
      reopen(restartMs);
      page.close();
    };
    page.on("render-process-gone", ({ reason }) =>
      fail(`The extensions' process has ended: ${reason}`),
    );
    this.loaded = page.loadURL(`chrome-extension://${backgroundHost}/`);
    this.loaded.then(
      () => void setTimeout(() => this.tellProcess(page), namingMs).unref(),
      ({ message }: Error) => fail(`The extensions' page did not open: ${message}`),
    );
  }

  /** One after the other, since together they would hold up the pages that open meanwhile. */
  private async startWaiting() {
    if (this.isStarting) return;
    this.isStarting = true;
    for (const extension of this.waiting) {
      if (!this.view) break;
      this.waiting.delete(extension);
      if (this.extensions.get(extension.id) !== extension) continue;
      extension.limitStart();
      const address = schemeUrl("chrome-extension", extension.id, backgroundPath);
      // Where the page goes meanwhile, all begin again in the next one, and this one may never answer.
      const shown = this.show(extension.id, address).catch(() => {});
      const turn = new Promise((resolve) => setTimeout(resolve, longestTurnMs).unref());
      await Promise.race([shown.then(() => extension.started), turn]);
    }
    this.isStarting = false;
  }

  /** The host looks it up first. */
  private tellProcess(page: WebContents) {
    if (page.isDestroyed()) return;
    const processId = page.getOSProcessId();
    if (!processId) return void setTimeout(() => this.tellProcess(page), 100).unref();
    const message = `Extensions of ${this.partition} run in process ${processId}`;
    log({ level: "info", source: "background", message });
  }

  private async run<Values extends string[]>(
    code: (...values: Values) => unknown,
    ...values: Values
  ) {
    await this.view?.page
      .executeJavaScript(`(${code})(${values.map((value) => JSON.stringify(value))})`)
      .catch(() => {});
  }
}
