/*
 * Turns a count of kilobytes into a translated text, in megabytes from 1024 up.
 */
import { t } from "@lingui/core/macro";
import { formatTenths } from "#shared/locale/number-texts.ts";

export function formatMemory(kilobytes: number): string {
  if (kilobytes < 1024) return t`${kilobytes} KB memory`;
  const megabytes = formatTenths(kilobytes / 1024);
  return t`${megabytes} MB memory`;
}
