/*
 * Runs an extension's alarms on timers and keeps them in its stored values. `begin` sets a timer
 * for each stored alarm, `call` changes the list and the timers together and then saves, and `due`
 * rings and plans the next round. The stored list is what counts: a timer whose alarm is no longer
 * in it does nothing.
 */
import type { StoredValues } from "./extension-storage.ts";

interface Alarm {
  name: string;
  /** In milliseconds since 1970. */
  scheduledTime: number;
  periodInMinutes?: number;
}

interface AlarmInfo {
  when?: number;
  delayInMinutes?: number;
  periodInMinutes?: number;
}

const minuteMs = 60_000;
/** A timer doesn't count the time that the machine sleeps, so a longer one would be late by that. */
const longestMs = 30_000;

/** They last over a restart of the program. One that was missed meanwhile comes at once. */
export class Alarms {
  private readonly timers = new Map<string, NodeJS.Timeout>();

  constructor(
    private readonly stored: StoredValues,
    private readonly ring: (alarm: Alarm) => void,
  ) {}

  async begin() {
    for (const alarm of Object.values(await this.all())) this.wait(alarm);
  }

  async call(method: string, [first, second]: unknown[]): Promise<unknown> {
    const alarms = await this.all();
    const name = typeof first === "string" ? first : "";
    switch (method) {
      case "create": {
        const { when, delayInMinutes, periodInMinutes } = (
          typeof first === "string" ? second : first
        ) as AlarmInfo;
        // A period alone also sets the first delay: { periodInMinutes: 2 } rings first after
        // 120000 ms. With neither, the alarm is due at once. A given `when` overrides both.
        const delay = (delayInMinutes ?? periodInMinutes ?? 0) * minuteMs;
        const alarm = { name, scheduledTime: when ?? Date.now() + delay, periodInMinutes };
        alarms[name] = alarm;
        this.wait(alarm);
        return this.stored.save();
      }
      case "get":
        return alarms[name];
      case "getAll":
        return Object.values(alarms);
      case "clear": {
        // Looked up before the deletion, because the answer tells whether there was such an alarm.
        const isKnown = name in alarms;
        delete alarms[name];
        this.stop(name);
        await this.stored.save();
        return isKnown;
      }
      case "clearAll": {
        const names = Object.keys(alarms);
        this.end();
        for (const each of names) delete alarms[each];
        await this.stored.save();
        return names.length > 0;
      }
    }
    throw new Error(`chrome.alarms.${method} is not available`);
  }

  end() {
    // Stops the timers only; the stored alarms stay for the next `begin`.
    for (const name of [...this.timers.keys()]) this.stop(name);
  }

  /** One list, which all calls change: several come at once. */
  private async all(): Promise<Record<string, Alarm>> {
    const kept = await this.stored.read();
    kept.alarms ??= {};
    return kept.alarms as Record<string, Alarm>;
  }

  private stop(name: string) {
    clearTimeout(this.timers.get(name));
    this.timers.delete(name);
  }

  private wait(alarm: Alarm) {
    this.stop(alarm.name);
    const delay = alarm.scheduledTime - Date.now();
    // An alarm 70 seconds away waits 30, 30 and then 10 seconds, looking at the clock anew each
    // time. A time already past gives a delay of 0.
    const isFar = delay > longestMs;
    const next = isFar ? () => this.wait(alarm) : () => void this.due(alarm);
    this.timers.set(alarm.name, setTimeout(next, Math.min(Math.max(delay, 0), longestMs)));
  }

  private async due(alarm: Alarm) {
    this.timers.delete(alarm.name);
    const alarms = await this.all();
    // While the list was read, the alarm may have been cleared or replaced by one of the same
    // name. Comparing the objects, not the names, tells these apart.
    if (alarms[alarm.name] !== alarm) return;
    this.ring(alarm);
    const { name, periodInMinutes } = alarm;
    if (periodInMinutes) {
      // Counts from now, not from the planned time, so an alarm missed for several periods rings
      // once instead of catching up.
      const next = { ...alarm, scheduledTime: Date.now() + periodInMinutes * minuteMs };
      alarms[name] = next;
      this.wait(next);
    } else delete alarms[name];
    await this.stored.save();
  }
}
