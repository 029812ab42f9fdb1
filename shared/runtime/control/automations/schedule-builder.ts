import { action, computed, observable, observableRef } from "mobx";
import {
  buildCronExpression,
  clamped,
  DEFAULT_CRON_EXPRESSION,
  formatTimeField,
  parseTimeField,
} from "./build-cron.ts";
import {
  type CronSchedule,
  type CronScheduleMode,
  describeCronSchedule,
  parseCronSchedule,
} from "./cron-schedule.ts";

/** A schedule, and the draft that a picker edits while it is open. */
export class ScheduleBuilder {
  @observable accessor value = "";
  @observable accessor isOpen = false;
  @observableRef accessor draft: CronSchedule = parseCronSchedule(DEFAULT_CRON_EXPRESSION);

  get description(): string {
    return describeCronSchedule(this.value);
  }

  @computed get draftValue(): string {
    return buildCronExpression(this.draft);
  }

  get draftDescription(): string {
    return describeCronSchedule(this.draftValue);
  }

  get timeValue(): string {
    return formatTimeField(this.draft.hour, this.draft.minute);
  }

  /** An open picker keeps its draft. */
  @action setValue(expression: string) {
    this.value = expression;
    if (!this.isOpen) this.readValue();
  }

  @action openDraft() {
    this.readValue();
    this.isOpen = true;
  }

  @action discardDraft() {
    this.readValue();
    this.isOpen = false;
  }

  @action commitDraft() {
    this.value = this.draftValue;
    this.isOpen = false;
  }

  /** The custom text stays the expression that the draft was read from. */
  setMode(mode: CronScheduleMode) {
    this.change({ mode });
  }

  setMinuteInterval(text: string) {
    this.changeNumber("minuteInterval", text, 1, 59);
  }

  setHourInterval(text: string) {
    this.changeNumber("hourInterval", text, 1, 23);
  }

  setHourlyMinute(text: string) {
    this.changeNumber("minute", text, 0, 59);
  }

  /** A day that no month has counts as the nearest one. */
  setMonthDay(text: string) {
    this.change({ monthDay: Number(text) });
  }

  /** Until the text is a whole time, the draft keeps the one before. */
  setTime(text: string) {
    this.change(parseTimeField(text) ?? {});
  }

  /** One day at least stays chosen. */
  toggleWeeklyDay(day: number) {
    const { weeklyDays } = this.draft;
    const others = weeklyDays.filter((other) => other !== day);
    const isChosen = others.length < weeklyDays.length;
    if (!isChosen) this.change({ weeklyDays: [...weeklyDays, day].sort() });
    else if (others.length > 0) this.change({ weeklyDays: others });
  }

  setMonthlyMode(monthlyMode: CronSchedule["monthlyMode"]) {
    this.change({ monthlyMode });
  }

  setMonthlyWeek(monthlyWeek: CronSchedule["monthlyWeek"]) {
    this.change({ monthlyWeek });
  }

  setMonthlyWeekday(monthlyWeekday: number) {
    this.change({ monthlyWeekday });
  }

  setCustom(custom: string) {
    this.change({ custom });
  }

  private changeNumber(
    field: "minuteInterval" | "hourInterval" | "minute",
    text: string,
    low: number,
    high: number,
  ) {
    this.change({ [field]: clamped(Number(text), low, high, this.draft[field]) });
  }

  @action private change(fields: Partial<CronSchedule>) {
    this.draft = { ...this.draft, ...fields };
  }

  private readValue() {
    this.draft = parseCronSchedule(this.value || DEFAULT_CRON_EXPRESSION);
  }
}
