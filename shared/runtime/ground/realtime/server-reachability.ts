import { action, computed, observable } from "mobx";
import { EmptyModule } from "../stores/runtime-module.ts";

/** Whether the service answers, as requests and the realtime socket have found it. */
export class ServerReachability extends EmptyModule {
  /** One lost request happens on the best of lines. */
  private static readonly failuresUntilUnreachable = 2;

  @observable accessor consecutiveFailures = 0;

  @computed get reachable(): boolean {
    return this.consecutiveFailures < ServerReachability.failuresUntilUnreachable;
  }

  @action onNetworkError() {
    this.consecutiveFailures++;
  }

  @action onNetworkRecovery() {
    this.consecutiveFailures = 0;
  }

  onWsConnected() {
    this.onNetworkRecovery();
  }

  onWsDisconnected() {
    this.onNetworkError();
  }
}
