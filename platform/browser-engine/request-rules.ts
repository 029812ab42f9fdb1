import type {
  DesktopHost,
  FetchRule,
  PageRequest,
  RequestDecision,
  RequestRule,
} from "#platform/desktop/contract.ts";
import { RefusedElements } from "./refused-elements.ts";

/** Whom a partition asks before its pages load anything. */
export type RuleOwner = "ad blocker" | "extensions";

interface OwnedRule {
  decide: RequestRule;
  fetchRule(): FetchRule | null;
}

/** What one of them refuses does not load, and leaves no hole in the page. */
export class RequestRules {
  private readonly elements = new RefusedElements();
  private readonly partitions = new Map<string, Map<RuleOwner, OwnedRule>>();

  constructor(private readonly host: DesktopHost) {}

  /** Null takes the rule back: requests wait only while there is one. */
  set(
    partition: string,
    owner: RuleOwner,
    decide: RequestRule | null,
    fetchRule: OwnedRule["fetchRule"] = () => null,
  ) {
    const rules = this.partitions.get(partition) ?? new Map<RuleOwner, OwnedRule>();
    this.partitions.set(partition, rules);
    if (decide) rules.set(owner, { decide, fetchRule });
    else rules.delete(owner);
    this.apply(partition, rules);
  }

  /** A `fetchRule` answers something else from now on. */
  renew() {
    for (const [partition, rules] of this.partitions) this.apply(partition, rules);
  }

  private apply(partition: string, rules: Map<RuleOwner, OwnedRule>) {
    const session = this.host.sessions.fromPartition(partition);
    const [first, second] = rules.values();
    if (!first) return session.onBeforeRequest(null);
    // Rules of extensions can't be told to Chromium.
    session.onBeforeRequest(
      (request) => this.decide(rules, request),
      second ? null : first.fetchRule(),
    );
  }

  /** Its profile is gone. */
  forget(partition: string) {
    this.partitions.delete(partition);
    this.host.sessions.fromPartition(partition).onBeforeRequest(null);
  }

  private async decide(
    rules: Map<RuleOwner, OwnedRule>,
    request: PageRequest,
  ): Promise<RequestDecision> {
    let change: RequestDecision = false;
    for (const rule of rules.values()) {
      const decision = await rule.decide(request);
      if (decision === true) {
        this.elements.hide(request);
        return true;
      }
      change ||= decision;
    }
    return change;
  }
}
