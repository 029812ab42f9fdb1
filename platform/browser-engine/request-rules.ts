import type { DesktopHost, PageRequest, RequestRule } from "#platform/desktop/contract.ts";
import { RefusedElements } from "./refused-elements.ts";

/** Whom a partition asks before its pages load anything. */
export type RuleOwner = "ad blocker" | "extensions";

/** What one of them refuses does not load, and leaves no hole in the page. */
export class RequestRules {
  private readonly elements = new RefusedElements();
  private readonly partitions = new Map<string, Map<RuleOwner, RequestRule>>();

  constructor(private readonly host: DesktopHost) {}

  /** Null takes the rule back: requests wait only while there is one. */
  set(partition: string, owner: RuleOwner, refuses: RequestRule | null) {
    const rules = this.partitions.get(partition) ?? new Map<RuleOwner, RequestRule>();
    this.partitions.set(partition, rules);
    if (refuses) rules.set(owner, refuses);
    else rules.delete(owner);
    const session = this.host.sessions.fromPartition(partition);
    session.onBeforeRequest(rules.size ? (request) => this.refuses(rules, request) : null);
  }

  /** Its profile is gone. */
  forget(partition: string) {
    this.partitions.delete(partition);
    this.host.sessions.fromPartition(partition).onBeforeRequest(null);
  }

  private async refuses(rules: Map<RuleOwner, RequestRule>, request: PageRequest) {
    for (const refuses of rules.values()) {
      if (!(await refuses(request))) continue;
      this.elements.hide(request);
      return true;
    }
    return false;
  }
}
