import { action, reaction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { AiLimitsStore } from "./ai-limits-store.ts";
import { ToolPolicyStore } from "./tool-policy-store.ts";

/** "AI safety": what the agent may do in the open space. The service enforces it. */
export class SecurityStore {
  readonly policies: ToolPolicyStore;
  readonly limits: AiLimitsStore;
  private readonly stopFollowing: () => void;

  constructor(runtime: AppRuntime) {
    this.policies = new ToolPolicyStore(runtime);
    this.limits = new AiLimitsStore(runtime);
    // What somebody has begun to write is not for the next user.
    this.stopFollowing = reaction(
      () => runtime.session.user?.id,
      action(() => {
        this.policies.setFilter("");
        this.policies.cancelCreating();
        this.policies.closeConditions();
      }),
    );
  }

  close() {
    this.stopFollowing();
    this.limits.close();
    this.policies.close();
  }
}

/** Made by the first view that shows rules or limits. */
export function securityOf(runtime: AppRuntime): SecurityStore {
  runtime.security.store ??= new SecurityStore(runtime);
  return runtime.security.store;
}
