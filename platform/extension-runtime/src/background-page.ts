import { schemeUrl } from "../../../shared/url/scheme-url.ts";
import type { DesktopHost, View, WebContents } from "../../desktop/contract.ts";
import { backgroundHost, backgroundPath } from "./extension-files.ts";
import { log } from "./logger.ts";
import { OwnRequests } from "./own-requests.ts";
import type { RunningExtension } from "./running-extension.ts";

/** Before an extension runs again whose process has ended. */
const restartMs = 1000;

/** The page that nobody sees, in which the workers of a partition's extensions run. */
export class BackgroundPage {
  private view: View | null = null;
  private loaded: Promise<void> = Promise.resolve();
  private isClosed = false;

  constructor(
    private readonly host: DesktopHost,
    private readonly partition: string,
    private readonly extensions: ReadonlyMap<string, RunningExtension>,
  ) {}

  /** Its worker begins anew if it runs already. */
  async start(extension: RunningExtension) {
    const { id } = extension;
    if (!extension.hasWorker) return;
    extension.expectStart();
    if (!this.view) return this.open();
    await this.show(id, schemeUrl("chrome-extension", id, backgroundPath));
  }

  /** Puts a page into a frame of its own, in place of that with the same name. */
  async show(name: string, address: string) {
    this.open();
    await this.loaded;
    const show = (id: string, src: string) => {
      document.getElementById(id)?.remove();
      document.body.append(Object.assign(document.createElement("iframe"), { id, src }));
    };
    await this.run(show, name, address);
  }

  async remove(name: string) {
    await this.run((id) => document.getElementById(id)?.remove(), name);
  }

  /** Chromium's own protocol, for the partition's storage. */
  async send(method: string, params: object): Promise<unknown> {
    this.open();
    if (!this.view) throw new Error("No window is open.");
    return this.view.page.debugger.send(method, params);
  }

  close() {
    this.isClosed = true;
    this.view?.page.close();
  }

  /** Also begins all workers. Without a window it waits for the next one. */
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
    new OwnRequests(page, this.extensions).begin();
    const reopen = (delay: number) => {
      if (this.view !== view) return;
      this.view = null;
      for (const extension of this.extensions.values()) extension.expectStart();
      setTimeout(() => this.open(), delay);
    };
    page.on("destroyed", () => reopen(0));
    page.on("render-process-gone", ({ reason }) => {
      log({
        level: "warn",
        source: "background",
        message: `The extensions' process has ended: ${reason}`,
      });
      reopen(restartMs);
      page.close();
    });
    this.loaded = page.loadURL(`chrome-extension://${backgroundHost}/`);
    this.loaded
      .then(() => {
        this.tellProcess(page);
        return Promise.all(
          Array.from(this.extensions.values(), (extension) => this.start(extension)),
        );
      })
      .catch(() => {});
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
