import { expect, test, vi } from "vitest";
import type { JsonRecord } from "../../../../types/chat.ts";
import type { ClientToolInvocation } from "../../../../types/realtime.ts";
import { testRuntime } from "../../../testing.ts";

const range = { start: "2026-01-01", end: "2026-01-02" };
const steps = { action: "read_samples", markers: ["steps"], computerId: "phone" };

function phone(status: string) {
  const echo = async (query: unknown) => query as never;
  const health = {
    isSupported: true,
    getAuthorizationStatus: async () => status,
    requestAuthorization: vi.fn(async () => {
      status = "granted";
    }),
    readSamples: vi.fn(echo),
    readAggregated: echo,
    readChanges: echo,
    writeSamples: async (written: unknown) => ({ written, partial: true }) as never,
  };
  const { toolExecutor } = testRuntime({ health, computer: { deviceComputerId: "phone" } });
  const run = (input: JsonRecord, fields?: Partial<ClientToolInvocation>) => {
    const context = { source: "thread", threadId: "t" } as const;
    return toolExecutor.execute({ toolCallId: "1", toolName: "health", input, context, ...fields });
  };
  return { health, run };
}

test("a device without health data has no such tool", () => {
  expect(testRuntime().toolExecutor.supportedTools()).toEqual(["tab"]);
});

test("reads nothing until the user has pressed the button of its question", async () => {
  const { health, run } = phone("not_determined");
  const fromApi = await run(steps, { context: { source: "api" } });
  expect(JSON.parse(fromApi.content).code).toBe("permission_required");
  const { requiredAction } = await run(steps);
  expect(requiredAction).toMatchObject({ toolCallId: "1", assignee: { computerId: "phone" } });
  expect(health.readSamples).not.toHaveBeenCalled();

  const [button] = requiredAction?.elements ?? [];
  await run(button?.input ?? {}, { toolName: button?.target?.name });
  expect(health.requestAuthorization.mock.calls).toEqual([
    [{ read: ["steps"], write: [], history: false }],
  ]);
  expect(JSON.parse((await run({ ...steps, range })).content)).toEqual({
    markers: ["steps"],
    range,
  });
});

const sample = { marker: "pressure", start: "now" };
const pressure = { systolic: 120, diastolic: 80 };

test.each<[string, JsonRecord, boolean, unknown]>([
  [
    "denied",
    { ...steps, range },
    false,
    { ok: false, code: "permission_denied", error: "Health access was denied." },
  ],
  ["denied", { ...steps, markers: [" "] }, true, "markers must include at least one string"],
  ["denied", { action: "read_changes" }, false, { markers: [] }],
  ["granted", steps, true, "range must be an object"],
  ["granted", { ...steps, range: {} }, true, expect.objectContaining({ code: "invalid_range" })],
  ["granted", { action: "fly" }, true, expect.objectContaining({ code: "capability_unsupported" })],
  [
    "granted",
    {
      ...steps,
      action: "read_aggregated",
      range,
      bucket: "year",
      ops: ["median"],
      weekStartsOn: 2,
    },
    false,
    { markers: ["steps"], range, bucket: "day", ops: ["sum"] },
  ],
  ["granted", { action: "write_samples", entries: [sample] }, true, "entries[0].value is required"],
  [
    "granted",
    {
      action: "write_samples",
      entries: [{ ...sample, value: { ...pressure, pulse: 1 }, unit: 7 }],
    },
    true,
    { written: [{ ...sample, value: pressure }], partial: true, ok: false, code: "partial_write" },
  ],
])("with access %s, %j is answered", async (status, input, isError, content) => {
  const result = await phone(status).run(input);
  const answer = typeof content === "string" ? result.content : JSON.parse(result.content);
  expect([result.isError, answer]).toEqual([isError, content]);
});
