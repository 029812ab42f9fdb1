import { t } from "@lingui/core/macro";
import { ownValue } from "../../../../json.ts";
import { toError } from "../../../../to-error.ts";
import { labelText } from "../../../../tools/label-text.ts";
import type { HealthAction } from "../../../../tools/labels/health-labels.ts";
import type { JsonRecord } from "../../../../types/chat.ts";
import type { ClientToolInvocation, ClientToolResult } from "../../../../types/realtime.ts";
import type { HealthBridge } from "../../device-data/health-bridge.ts";
import { healthPermissionTool, jsonToolResult, toolError } from "../client-tool.ts";
import { HealthError, jsonToolError } from "./health-error.ts";
import {
  aggregateQuery,
  optionalStringList,
  pageOf,
  rangeQuery,
  requireNonBlankString,
  requireStringList,
  validateDeleteRecords,
  validateRecordUpdates,
  validateSampleEntries,
  validateWorkout,
} from "./health-input.ts";

/** What an action needs access to, and what it does once it has that. */
interface HealthStep {
  markers?: string[];
  write?: boolean;
  run(): Promise<ClientToolResult>;
}

export const CHARACTERISTIC_MARKERS = [
  "HKCharacteristicTypeIdentifierFitzpatrickSkinType",
  "HKCharacteristicTypeIdentifierBiologicalSex",
  "HKCharacteristicTypeIdentifierBloodType",
  "HKCharacteristicTypeIdentifierDateOfBirth",
  "HKCharacteristicTypeIdentifierWheelchairUse",
];

const HEALTH_ACTIONS: Record<
  HealthAction,
  (input: JsonRecord, bridge: HealthBridge) => HealthStep
> = {
  capabilities: (_, bridge) => reads(undefined, () => bridge.capabilities()),
  read_samples(input, bridge) {
    const markers = requireStringList(input.markers, "markers");
    return reads(markers, () =>
      bridge.readSamples({
        markers,
        ...rangeQuery(input),
        recordIds: optionalStringList(input.recordIds),
      }),
    );
  },
  read_aggregated(input, bridge) {
    const markers = requireStringList(input.markers, "markers");
    return reads(markers, () => bridge.readAggregated({ markers, ...aggregateQuery(input) }));
  },
  read_workouts: (input, bridge) =>
    reads(["workouts"], () =>
      bridge.readWorkouts({
        ...rangeQuery(input),
        activityTypes: optionalStringList(input.activityTypes),
      }),
    ),
  read_sleep_sessions: (input, bridge) =>
    reads(["sleep"], () => bridge.readSleepSessions(rangeQuery(input))),
  read_characteristics: (_, bridge) =>
    reads(CHARACTERISTIC_MARKERS, () => bridge.readCharacteristics()),
  read_record(input, bridge) {
    const marker = requireNonBlankString(input, "marker");
    const id = requireNonBlankString(input, "id");
    return reads([marker], async () => ({ record: await bridge.readRecord(marker, id) }));
  },
  read_changes(input, bridge) {
    const markers = optionalStringList(input.markers);
    return reads(markers, () => bridge.readChanges({ markers: markers ?? [], ...pageOf(input) }));
  },
  write_samples(input, bridge) {
    const entries = validateSampleEntries(input.entries);
    const run = async () => {
      const result: JsonRecord = await bridge.writeSamples(entries);
      if (!result.partial) return jsonToolResult(result);
      return jsonToolResult({ ...result, ok: false, code: "partial_write" }, { isError: true });
    };
    return { markers: markersOf(entries), write: true, run };
  },
  write_workout(input, bridge) {
    const workout = validateWorkout(input.workout);
    return writes(["workouts"], () => bridge.writeWorkout(workout));
  },
  update_records(input, bridge) {
    const entries = validateRecordUpdates(input.entries);
    return writes(markersOf(entries), () => bridge.updateRecords(entries));
  },
  delete_records(input, bridge) {
    const records = validateDeleteRecords(input.records);
    return writes(markersOf(records), () => bridge.deleteRecords(records));
  },
  authorization_status: (input, bridge) =>
    reads(undefined, () => bridge.authorizationStatus(requireStringList(input.markers, "markers"))),
  request_authorization: (input, bridge) => ({
    run: () => requestAuthorization(requireStringList(input.markers, "markers"), input, bridge),
  }),
};

/** Never fails. No health data is touched before the system has allowed it. */
export async function dispatchHealthTool(
  invocation: ClientToolInvocation,
  bridge: HealthBridge,
): Promise<ClientToolResult> {
  try {
    const action = labelText(invocation.input.action);
    const stepOf = ownValue(HEALTH_ACTIONS, action);
    if (!stepOf)
      throw new HealthError("capability_unsupported", `Unknown health action: ${action}`);
    const { markers, write, run } = stepOf(invocation.input, bridge);
    const held = markers && (await healthPermissionGate(markers, invocation, bridge, write));
    return held ?? (await run());
  } catch (error) {
    if (error instanceof HealthError) return jsonToolError(error);
    return toolError(toError(error).message || "Health tool failed");
  }
}

export async function requestAuthorization(
  markers: string[],
  input: JsonRecord,
  bridge: HealthBridge,
): Promise<ClientToolResult> {
  const write = input.write === true ? markers : [];
  await bridge.requestAuthorization({ read: markers, write, history: input.history === true });
  return jsonToolResult({ ok: true });
}

/** The answer in place of the action's; none when that may go on. A refusal is no failure of the call. */
async function healthPermissionGate(
  markers: string[],
  { context, input, toolCallId, toolName }: ClientToolInvocation,
  bridge: HealthBridge,
  write = false,
): Promise<ClientToolResult | undefined> {
  const status = await bridge.getAuthorizationStatus(markers, { write });
  if (["granted", "not_required", "unsupported"].includes(status)) return undefined;
  if (status === "denied") {
    return jsonToolError(new HealthError("permission_denied", "Health access was denied."), {
      isError: false,
    });
  }
  const data = markers.join(", ");
  if (context.source === "api") {
    const message = `Health permission is required to ${write ? "write" : "read"} ${data}.`;
    return jsonToolError(new HealthError("permission_required", message), { isError: false });
  }
  const computerId = requireNonBlankString(input, "computerId");
  return {
    content: "",
    isError: false,
    requiredAction: {
      toolCallId,
      toolName,
      title: t`Allow health access`,
      description: write
        ? t`Tovane needs permission to write ${data}.`
        : t`Tovane needs permission to read ${data}.`,
      assignee: { computerId },
      elements: [
        {
          type: "button",
          id: "allow",
          label: t`Allow health access`,
          input: { decision: "approve", computerId, markers, write },
          target: { type: "tovane", name: healthPermissionTool },
        },
      ],
    },
  };
}

function reads(markers: string[] | undefined, read: () => Promise<unknown>): HealthStep {
  return { markers, run: async () => jsonToolResult(await read()) };
}

function writes(markers: string[], write: () => Promise<unknown>): HealthStep {
  return { ...reads(markers, write), write: true };
}

function markersOf(records: readonly { marker: string }[]): string[] {
  return records.map(({ marker }) => marker);
}
