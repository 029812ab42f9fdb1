import type { ChromiumHost } from "../host.ts";
import { scriptOf } from "./injected.ts";
import type { ChromiumPage } from "./page.ts";
import { evaluateValue } from "./page-values.ts";

/** What we use of the modules of the developer tools. */
interface ToolsModules {
  sdk: {
    TargetManager: { TargetManager: { instance(): { primaryPageTarget(): Target | null } } };
    DOMModel: { DOMModel: object };
  };
  common: { Revealer: { reveal(node: unknown): Promise<void> } };
}

interface Target {
  model(type: object): { nodeForLocation(x: number, y: number, all: boolean): Promise<unknown> };
}

/** Chromium's developer tools for one page, in a window of their own. */
export class PageTools {
  isOpen = false;
  private id: string | null = null;

  constructor(
    private readonly host: ChromiumHost,
    private readonly page: ChromiumPage,
  ) {}

  async open() {
    this.isOpen = true;
    await this.page.target.session;
    const browser = await this.host.browser;
    const id = await browser.openDevTools(this.page.target.id, "console");
    const closed = this.follow(id);
    await this.run(id, scriptOf(closeByKey)).catch(() => {});
    await closed;
  }

  private async follow(id: string) {
    this.isOpen = true;
    this.id = id;
    this.page.fire("devtools-opened");
    await (await this.host.browser).targetClosed(id);
    this.isOpen = false;
    this.id = null;
    this.page.fire("devtools-closed");
  }

  /** Shows what lies at a place of the page. */
  async inspect(x: number, y: number) {
    const scroll = await this.page.executeJavaScript("[scrollX, scrollY]");
    const [left, top] = scroll as [number, number];
    const browser = await this.host.browser;
    const id = await browser.openDevTools(this.page.target.id, "elements");
    if (!this.isOpen) void this.follow(id);
    await this.run(id, scriptOf(chooseElement, x + left, y + top));
  }

  /** The user has pressed something there last. */
  async isInUse(): Promise<boolean> {
    return this.id !== null && (await this.run(this.id, "document.hasFocus()")) === true;
  }

  /** In the page of the tools. */
  private async run(id: string, script: string): Promise<unknown> {
    const browser = await this.host.browser;
    const tools = await browser.attach(id);
    return evaluateValue(tools, script).finally(() => browser.detach(tools));
  }

  async close() {
    if (this.id) (await this.host.browser).closeTarget(this.id);
  }
}

/** The tools close by F12 themselves, but know nothing of the program's key for its own page. */
function closeByKey() {
  const { InspectorFrontendHost } = globalThis as unknown as {
    InspectorFrontendHost: { closeWindow(): void };
  };
  const close = ({ code, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent) => {
    if (code === "Backquote" && (ctrlKey || metaKey) && shiftKey && !altKey)
      InspectorFrontendHost.closeWindow();
  };
  addEventListener("keydown", close, true);
}

/** Runs in the page of the tools, which open without knowing their page yet. */
async function chooseElement(x: number, y: number) {
  const load = (module: string) => import(new URL(module, location.href).href);
  const { TargetManager, DOMModel }: ToolsModules["sdk"] = await load("./core/sdk/sdk.js");
  const { Revealer }: ToolsModules["common"] = await load("./core/common/common.js");
  const find = () => TargetManager.TargetManager.instance().primaryPageTarget();
  for (let tries = 0; !find() && tries < 500; tries++) {
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  const node = await find()?.model(DOMModel.DOMModel).nodeForLocation(x, y, true);
  if (node) await Revealer.reveal(node);
}
