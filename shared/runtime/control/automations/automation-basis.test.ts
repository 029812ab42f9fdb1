import { expect, test } from "vitest";
import { AutomationBasis, plainExpression } from "./automation-basis.ts";
import { blankAutomation, type StoredFields } from "./automation-changes.ts";
import { parseAutomationConfig } from "./automation-config.ts";

const stored: StoredFields = {
  ...blankAutomation,
  name: "Check",
  schedule: "0 9 * * 1-5",
  schedule_timezone: "Pacific/Apia",
  agent_id: "gone",
  config: JSON.stringify({ prompt: "Look", quiet: true }),
};

/** A form that shows the stored automation. */
function startForm() {
  const form = {
    name: "Check",
    kind: "cron" as const,
    expression: plainExpression("0 9 * * 1-5"),
    runAt: null,
    agentId: "gone" as string | null,
    config: parseAutomationConfig(stored.config),
  };
  const basis = new AutomationBasis(
    {
      agents: { agentById: (id) => ({ deletedAt: id === "gone" ? 1 : null }) },
      modelPreferences: { effortFor: () => null, costTierFor: () => null },
    },
    () => form,
  );
  basis.stored = stored;
  basis.begin();
  return { basis, form };
}

test("an automation as it is stored has no changes, also when its agent is gone", () => {
  const { basis } = startForm();
  expect([basis.changes, basis.fields.agent_id]).toEqual([{}, null]);
  expect(basis.fields.schedule_timezone).toBe("Pacific/Apia");
});

test("what others save is taken over where nothing was changed here, and asked about elsewhere", () => {
  const { basis, form } = startForm();
  Object.assign(form, { name: "My check", expression: plainExpression("0 10 * * *") });
  const config = JSON.stringify({ prompt: "Look twice", quiet: true });
  const news = basis.follow({ ...stored, name: "Their check", schedule: "0 8 * * *", config });
  expect(news).toEqual({ config: { prompt: "Look twice" } });
  form.config = parseAutomationConfig(config);
  expect(Object.keys(basis.changes)).toEqual(["name", "schedule", "schedule_timezone"]);
  expect(basis.changedMeanwhile).toMatchObject({ name: "Their check", schedule: "0 8 * * *" });
  expect(JSON.parse(basis.changedConfig)).toMatchObject({ prompt: "Look twice" });
});
