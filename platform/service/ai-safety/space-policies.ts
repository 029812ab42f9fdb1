import {
  type AiLimitCounter,
  aiLimitCounters,
  isConditionsJsonValid,
  type PolicyDecision,
  type PolicyRule,
  parseConditions,
} from "#shared/types/tool-policy.ts";
import type { Database, Statement } from "../database.ts";
import type { SyncedRows } from "../sync/synced-rows.ts";

interface KnownSpace {
  version: number;
  rules: PolicyRule[];
  limits: ReadonlyMap<AiLimitCounter, number>;
}

const decisions: readonly unknown[] = ["allow", "ask", "block"] satisfies PolicyDecision[];

/** The rules and limits that spaces have stored. They are read anew only after a change. */
export class SpacePolicies {
  private readonly known = new Map<string, KnownSpace>();
  private readonly selectRules: Statement;
  private readonly selectLimits: Statement;

  constructor(
    database: Database,
    private readonly rows: SyncedRows,
  ) {
    this.selectRules = database.statement("SELECT * FROM tool_policies WHERE space_id = ?");
    this.selectLimits = database.statement("SELECT * FROM ai_limits WHERE space_id = ?");
    database.onRollback(() => this.known.clear());
  }

  of(spaceId: string): KnownSpace {
    const { rows } = this;
    const version = Math.max(rows.lastVersionOf("tool_policies"), rows.lastVersionOf("ai_limits"));
    const known = this.known.get(spaceId);
    if (known?.version === version) return known;
    const read = { version, rules: this.rulesOf(spaceId), limits: this.limitsOf(spaceId) };
    this.known.set(spaceId, read);
    return read;
  }

  private rulesOf(spaceId: string): PolicyRule[] {
    return this.selectRules
      .all([spaceId])
      .filter(({ conditions, policy }) => {
        return isConditionsJsonValid(conditions as string | null) && decisions.includes(policy);
      })
      .map(({ tool_id, conditions, policy }) => ({
        toolId: String(tool_id),
        conditions: parseConditions(conditions as string | null),
        policy: policy as PolicyDecision,
      }));
  }

  private limitsOf(spaceId: string): ReadonlyMap<AiLimitCounter, number> {
    const rows = this.selectLimits.all([spaceId]);
    return new Map(
      aiLimitCounters.flatMap((counter) => {
        const threshold = rows.find(({ counter_type }) => counter_type === counter)?.threshold;
        return typeof threshold === "number" ? [[counter, threshold] as const] : [];
      }),
    );
  }
}
