import { secretOf } from "../../../browser/page/secret-fields.ts";
import type { AutofillFieldType } from "../../../types/secret.ts";
import { pageScript } from "./page-script.ts";
import { type FillRequest, type PageFields, watchFields } from "./watch-fields.ts";

/** Has a page tell which field the user is at, and what its forms send. One that tells already goes on. */
export function buildFieldDetectScript(): string {
  return pageScript(`(${watchFields})(${secretOf})`);
}

/** Fills the form that has asked last. Answers whether the page is still the same. */
export function buildAutofillInpageScript(request: FillRequest): string {
  return askFields("fill", request);
}

/** Answers a `FieldSight`, or null for a page that does not tell yet. */
export function lookForFieldScript(type: AutofillFieldType): string {
  return askFields("look", type);
}

export const stopFieldsScript = askFields("stop");

function askFields(member: keyof PageFields, input: unknown = null): string {
  return pageScript(`globalThis.pageFields?.${member}(${JSON.stringify(input)}) ?? null`);
}
