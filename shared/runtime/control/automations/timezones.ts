/** By its name, such as "Europe/Berlin". */
export function deviceTimezone(): string {
  return Intl.DateTimeFormat().resolvedOptions().timeZone;
}

/** Names the time zone beside a schedule whose times are not those of the device. */
export function withTimezone(schedule: string, timezone: string | null | undefined): string {
  return timezone && timezone !== deviceTimezone() ? `${schedule} (${timezone})` : schedule;
}
