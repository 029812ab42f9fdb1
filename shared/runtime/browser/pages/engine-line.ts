import type { BrowserBridge } from "../../../types/browser-bridge.ts";
import type { BrowserResult, EngineTabStatus, TabHistory } from "../../../types/browser-engine.ts";
import type { PreparedTab } from "../../../types/browser-procedures.ts";
import type { PagePlace } from "./page-place.ts";

type PageIdentity = Pick<PagePlace, "sessionId" | "profileId">;

/** Names one page to the engine, and has it do what it is asked. */
export class EngineLine {
  constructor(
    private readonly bridge: Pick<BrowserBridge, "engineInvoke" | "productInvoke">,
    private readonly windowId: string,
  ) {}

  /** Settles that the page opens in this window. Answers its place, which one that is open already keeps. */
  async prepare(browserTabId: string, place: PagePlace): Promise<PagePlace> {
    const request = { ...identityOf(browserTabId, place, 0), ...place };
    const { sessionId, profileId, partition, spaceId } = readValue<PreparedTab>(
      await this.bridge.productInvoke("browser.product.tab.prepare", {
        ...request,
        browserWindowId: this.windowId,
      }),
    );
    return { sessionId, profileId, partition, spaceId };
  }

  /** A page that is open already stays as it is, and the answer tells how that is. */
  async create(
    browserTabId: string,
    place: PagePlace,
    input: { url: string; history?: TabHistory; isByAgent?: boolean; zoomLevel?: number },
  ): Promise<EngineTabStatus> {
    const request = { ...identityOf(browserTabId, place, 0), input };
    return readValue(await this.bridge.engineInvoke("browser.engine.lifecycle.create", request));
  }

  /** For a page whose place nobody knows here. One that is not open costs nothing. */
  async destroy(browserTabId: string): Promise<void> {
    const page = await this.find(browserTabId);
    if (!page) return;
    const identity = identityOf(browserTabId, page, page.navigationGeneration);
    await this.bridge.engineInvoke("browser.engine.lifecycle.destroy", identity);
  }

  /** In any window of the program. */
  async find(browserTabId: string): Promise<EngineTabStatus | undefined> {
    const pages = readValue<EngineTabStatus[]>(
      await this.bridge.engineInvoke("browser.engine.lifecycle.list"),
    );
    return pages.find((each) => each.browserTabId === browserTabId);
  }

  /** Whether something would be lost with it, whichever window shows it. */
  async asksBeforeLeaving(browserTabId: string): Promise<boolean | null> {
    const place = await this.find(browserTabId);
    if (!place) return false;
    const page = { browserTabId, place, generation: place.navigationGeneration };
    return this.run("page.asksBeforeLeaving", page, { comesBack: false });
  }

  async run<Value = undefined>(
    operation: string,
    {
      browserTabId,
      place,
      generation,
    }: { browserTabId: string; place: PageIdentity; generation: number },
    input: object = {},
  ): Promise<Value> {
    const request = { ...identityOf(browserTabId, place, generation), input };
    return readValue(await this.bridge.engineInvoke(`browser.engine.${operation}`, request));
  }
}

function identityOf(
  browserTabId: string,
  { sessionId, profileId }: PageIdentity,
  navigationGeneration: number,
) {
  const operationId = crypto.randomUUID();
  return { browserTabId, sessionId, profileId, operationId, navigationGeneration };
}

function readValue<Value>(answer: unknown): Value {
  const result = answer as BrowserResult<Value>;
  if (result.ok) return result.value;
  throw new Error(result.message);
}
