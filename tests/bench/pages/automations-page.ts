import { Cron } from "croner";
import { autorun, observable, runInAction } from "mobx";
import { AutomationPanel } from "#shared/runtime/control/automations/automation-panel.ts";
import type { AutomationRow } from "#shared/runtime/control/automations/listed-automation.ts";
import { testRuntime } from "#shared/runtime/testing.ts";

declare global {
  interface Window {
    benchAutomations: typeof measure;
  }
}

/** A page of its own, on made-up automations. Nothing is drawn. */
window.benchAutomations = measure;

const assistantId = "assistant";

/** What is worked out again when one automation is renamed, with the texts of all on the screen. */
function measure(count: number) {
  const rows = observable.box(
    Array.from({ length: count }, (_, n) => automation(n)),
    {
      deep: false,
    },
  );
  const automations = {
    get rows() {
      return rows.get();
    },
    agentOf: () => undefined,
  };
  const panel = new AutomationPanel(
    testRuntime({ automations, agents: { spaceAssistant: { id: assistantId } } } as never),
  );
  let nextRuns = 0;
  const { nextRun } = Cron.prototype;
  Cron.prototype.nextRun = function (...args) {
    nextRuns++;
    return nextRun.apply(this, args);
  };
  let texts = 0;
  const now = Date.now();
  const stops = panel.ofAgent(assistantId).map((listed) =>
    autorun(() => {
      texts++;
      void [listed.name, listed.scheduleLabel, listed.statusLabel(now)];
    }),
  );
  if (nextRuns !== count) throw new Error(`${count} automations had ${nextRuns} next runs`);

  [nextRuns, texts] = [0, 0];
  // The automation that was changed last comes first.
  runInAction(() => {
    const [last, ...others] = rows.get().toReversed();
    rows.set([{ ...last, name: "Renamed" } as AutomationRow, ...others.toReversed()]);
  });
  for (const stop of stops) stop();
  Cron.prototype.nextRun = nextRun;
  return { nextRuns, texts };
}

function automation(number: number): AutomationRow {
  return {
    id: `automation-${number}`,
    user_id: null,
    name: `Automation ${number}`,
    schedule_kind: "cron",
    schedule: `${number % 60} 9 * * *`,
    run_at: null,
    schedule_timezone: "Europe/Berlin",
    enabled: 1,
    agent_id: null,
    config: "{}",
    consecutive_failures: 0,
    pause_kind: null,
    paused_at: null,
    last_run_at: null,
    last_error: null,
  };
}
