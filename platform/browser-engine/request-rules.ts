import type {
  DesktopHost,
  PageRequest,
  RequestDecision,
  RequestRule,
} from "#platform/desktop/contract.ts";
import { RefusedElements } from "./refused-elements.ts";

/** Whom a partition asks before its pages load anything. */
export type RuleOwner = "ad blocker" | "extensions";

/** What one of them refuses does not load, and leaves no hole in the page. */
export class RequestRules {
  private readonly elements = new RefusedElements();
  private readonly partitions = new Map<string, Map<RuleOwner, RequestRule>>();

  constructor(private readonly host: DesktopHost) {}

  /** Null takes the rule back: requests wait only while there is one. */
  set(partition: string, owner: RuleOwner, rule: RequestRule | null) {
    const rules = this.partitions.get(partition) ?? new Map<RuleOwner, RequestRule>();
    this.partitions.set(partition, rules);
    if (rule) rules.set(owner, rule);
    else rules.delete(owner);
    const session = this.host.sessions.fromPartition(partition);
    session.onBeforeRequest(rules.size ? (request) => this.decide(rules, request) : null);
  }

  /** Its profile is gone. */
  forget(partition: string) {
    this.partitions.delete(partition);
    this.host.sessions.fromPartition(partition).onBeforeRequest(null);
  }

  private async decide(
    rules: Map<RuleOwner, RequestRule>,
    request: PageRequest,
  ): Promise<RequestDecision> {
    let change: RequestDecision = false;
    for (const rule of rules.values()) {
      const decision = await rule(request);
      if (decision === true) {
        this.elements.hide(request);
        return true;
      }
      change ||= decision;
    }
    return change;
  }
}
