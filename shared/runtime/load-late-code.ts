import { fetchCode } from "./ground/page/fetch-code.ts";

type LateCode = typeof import("./late-code.ts");

let code: LateCode | null = null;

/** Null until it has come. */
export function lateCode(): LateCode | null {
  return code;
}

/** May be called again after a failure. */
export async function loadLateCode(): Promise<LateCode> {
  code ??= await fetchCode(() => import("./late-code.ts"));
  return code;
}
