/*
 * Reports in plain text how the parts of an app's preview stand. It reads the config first, waits
 * for the wanted previews to settle, asks their computer what can't be built, and only then turns
 * each row into a line. Text that tells of an error goes through one helper, which puts it into
 * both lists.
 */
import type { AppRuntimeError } from "#shared/types/app-preview.ts";
import { parseJson } from "../parse-json.ts";
import type { ServiceParts } from "../parts.ts";
import { isWanted, type PreviewRow } from "./app-previews.ts";

const startTimeoutMs = 30_000;

/** What fails at its first line has done so by then. */
const firstLinesMs = 1_000;

type Parts = Pick<
  ServiceParts,
  "appConfigs" | "appPreviews" | "clock" | "connectedComputers" | "openPages" | "rows"
>;

export interface DraftState {
  /** One line for each part. */
  lines: string[];
  /** Lines that tell of an error. */
  errors: string[];
}

/** How the preview of an app stands with its files as they are now. */
export async function draftState(parts: Parts, appId: string): Promise<DraftState> {
  const { appConfigs, appPreviews, clock, connectedComputers, openPages, rows } = parts;
  await appConfigs.read(appId);
  // A function, not a list, so that the rows are asked for anew once the waiting is over.
  const wanted = () => appPreviews.rowsOf(appId).filter(isWanted);
  await Promise.all(wanted().map(({ id }) => appPreviews.settled(id, startTimeoutMs)));
  const line = connectedComputers.find(wanted()[0]?.computer_id);
  // An older computer can't tell.
  const unbuilt = (await line?.call("apps.catchUp", { appId }).catch(() => null)) ?? {};
  // The rows to describe are fetched after this wait, so a failure noted during it still shows.
  if (line) await new Promise<void>((resolve) => void clock.after(firstLinesMs, resolve));

  const errors: string[] = [];
  const failed = (text: string) => {
    errors.push(text);
    return text;
  };
  const describe = (row: PreviewRow) => {
    const { id, component_name: name, component_type, observed_state: state } = row;
    // Comes before the check for errors: a resting part counts as no error, whatever its state
    // says.
    if (isWanted(row) && appPreviews.isResting(row))
      return `${name}: rests while the published app runs`;
    if (state === "error") return failed(`${name}: error: ${reasonOf(row)}`);
    if (state !== "running") return `${name}: ${state}`;
    const pageError = openPages.errorIn(id);
    // Tells of the build alone when the page has failed too.
    if (unbuilt[id]) return failed(`${name}: its files can't be built:\n${unbuilt[id]}`);
    if (pageError) return failed(`${name}: its page has failed:\n${pageError}`);
    const isUntried = component_type === "ui" && !openPages.isOpen(id);
    return `${name}: running${isUntried ? ", but its page is open nowhere at the moment, so its scripts are untried" : ""}`;
  };
  const configError = rows.read("drive_items", appId)?.app_config_error;
  const nameOf = (row: PreviewRow) => row.component_name ?? "";
  const shown = appPreviews
    .rowsOf(appId)
    .sort((one, other) => nameOf(one).localeCompare(nameOf(other)));
  const lines = shown.map(describe);
  if (!configError) return { lines, errors };
  // The parts have been described by now, so this text comes last among the errors, though first
  // among the lines.
  const text = failed(
    `tovane.config.ts has an error, so what it said before holds: ${configError}`,
  );
  return { lines: [text, ...lines], errors };
}

function reasonOf({ error_detail }: PreviewRow): string {
  // Without a message or log lines the reason is empty.
  const error = parseJson(error_detail) as AppRuntimeError | null;
  return [error?.message, error?.last_log_lines].filter(Boolean).join("\n");
}
