import { t } from "@lingui/core/macro";

export function formatMemory(kilobytes: number): string {
  if (kilobytes < 1024) return t`${kilobytes} KB memory`;
  const megabytes = (kilobytes / 1024).toFixed(1);
  return t`${megabytes} MB memory`;
}
