import type { FetchRule } from "../../contract.ts";
import type { HostPageLink } from "../windows/host-page-link.ts";
import type { ChromiumSession } from "./session.ts";

/** Has the host page of a window decide on what the scripts of its pages fetch. */
export class FetchRules {
  /** By partition. */
  private readonly sent = new Map<string, FetchRule | null>();
  private readonly held = new Map<string, FetchRule | null>();
  /** What the host page has got last: it may be some megabytes long. */
  private data: Uint8Array | null = null;

  constructor(private readonly link: HostPageLink) {}

  /** Whether it goes by the session's present rule. */
  isCurrent({ partition, fetchRule }: ChromiumSession): boolean {
    return (this.held.get(partition) ?? null) === fetchRule;
  }

  /** Resolves to true for whoever has brought a new one. */
  async bring({ partition, fetchRule }: ChromiumSession): Promise<boolean> {
    if ((this.sent.get(partition) ?? null) === fetchRule) return false;
    this.sent.set(partition, fetchRule);
    const isLearnt = !fetchRule || fetchRule.data === this.data || this.teach(fetchRule);
    const values = [partition, fetchRule?.allowedHosts ?? null].map((one) => JSON.stringify(one));
    const isSet = this.evaluate(`fetchGate.set(${values})`);
    if (!(await isLearnt) || !(await isSet) || this.sent.get(partition) !== fetchRule) return false;
    this.held.set(partition, fetchRule);
    return true;
  }

  /** In two steps: the page would keep the text of the data for as long as a function from the same script. */
  private async teach({ source, data }: FetchRule): Promise<boolean> {
    this.data = data;
    const text = Buffer.from(data).toString("base64");
    const isMade = this.evaluate(`fetchGate.make = ${source}, true`);
    const isLearnt = this.evaluate(`fetchGate.learn(Uint8Array.fromBase64("${text}"))`);
    return (await isMade) && isLearnt;
  }

  private async evaluate(text: string): Promise<boolean> {
    return (await this.link.evaluate(text).catch(() => false)) === true;
  }

  /** They have gone with the host page's process. */
  clear() {
    this.sent.clear();
    this.held.clear();
    this.data = null;
  }
}
