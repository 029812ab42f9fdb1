import { parseRecord, textOf } from "../../../json.ts";
import type { SqlRow } from "../../../sync/engine.ts";

/** With this token a program on another machine becomes the computer. */
export interface InstallToken {
  kind: "install_token";
  token: string;
  expiresAt: number;
}

/** Whether a computer is there yet, and what the user can do for it. */
export type GateView =
  | { kind: "provisioning"; message: string | null; payload: InstallToken | null }
  | { kind: "failed"; message: string | null }
  | { kind: "ready" };

export function gateViewOf(row: SqlRow | undefined): GateView {
  const message = textOf(row?.provider_message) || null;
  if (row?.provider_phase === "failed") return { kind: "failed", message };
  if (row?.provider_phase !== "preparing") return { kind: "ready" };
  return { kind: "provisioning", message, payload: parseInstallToken(row.provider_payload) };
}

function parseInstallToken(text: unknown): InstallToken | null {
  const { kind, token, expiresAt } = parseRecord(text) ?? {};
  const isToken = kind === "install_token" && typeof token === "string";
  return isToken && typeof expiresAt === "number" ? { kind, token, expiresAt } : null;
}
