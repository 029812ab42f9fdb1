import { action, computed, observableRef } from "mobx";
import { translate } from "../../../locale/i18n.ts";
import type { ConditionOperator, PolicyCondition } from "../../../types/tool-policy.ts";
import {
  operatorsByType,
  type PolicyField,
  type PolicyValueSource,
  policyFieldsOf,
} from "./condition-fields.ts";
import { type Conditions, completeConditions, operatorLabel } from "./conditions.ts";
import { policyValueLabel } from "./value-labels.ts";

export interface ConditionOption {
  value: string;
  label: string;
}

export type NamedValues = Record<PolicyValueSource, readonly ConditionOption[]>;

/** The conditions of one rule while they are edited. They count only when they are applied. */
export class ConditionDraft {
  @observableRef accessor rows: readonly PolicyCondition[];
  private readonly fields: readonly PolicyField[];

  constructor(
    /** What is edited: a listed rule, or the one that is being made. */
    readonly owner: string,
    toolId: string,
    conditions: Conditions,
    private readonly readNames: () => NamedValues,
  ) {
    this.rows = conditions ?? [];
    this.fields = policyFieldsOf(toolId);
  }

  /** The field of one more condition. One that names a thing may stand in a draft once. */
  @computed get nextField(): PolicyField | undefined {
    return this.fields.find((field) => this.isFree(field));
  }

  @computed get canApply(): boolean {
    return this.rows.length === 0 || this.conditions !== null;
  }

  get conditions(): Conditions {
    return completeConditions(this.rows);
  }

  @action add() {
    if (this.nextField) this.rows = [...this.rows, emptyCondition(this.nextField)];
  }

  @action change(index: number, values: Partial<PolicyCondition>) {
    this.rows = this.rows.map((row, at) => (at === index ? { ...row, ...values } : row));
  }

  /** Only "is one of" knows more than one value. */
  setOperator(index: number, op: ConditionOperator) {
    const row = this.rows[index];
    const isOneOfSeveral = row?.op === "oneOf" && op !== "oneOf";
    this.change(index, isOneOfSeveral ? { op, value: listedValues(row.value)[0] ?? "" } : { op });
  }

  /** Of several values, this takes one in or out. */
  chooseValue(index: number, value: string) {
    const row = this.rows[index];
    if (row?.op !== "oneOf") return this.change(index, { value });
    const listed = listedValues(row.value);
    const others = listed.filter((other) => other !== value);
    const isNew = others.length === listed.length;
    this.change(index, { value: (isNew ? [...listed, value] : others).join(", ") });
  }

  /** The operator and value of the field before mean nothing to another one. */
  setField(index: number, name: string) {
    const field = this.fieldOf(name);
    if (field) this.change(index, emptyCondition(field));
  }

  @action remove(index: number) {
    this.rows = this.rows.filter((_, at) => at !== index);
  }

  @action clear() {
    this.rows = [];
  }

  fieldOptions({ field: current }: PolicyCondition): readonly ConditionOption[] {
    const offered = this.fields.filter((field) => field.name === current || this.isFree(field));
    const options = offered.map(({ name, label }) => ({ value: name, label: translate(label) }));
    // Built-in rules also look at what only the service knows of a call.
    return this.fieldOf(current) ? options : [{ value: current, label: current }, ...options];
  }

  operatorOptions({ field: name }: PolicyCondition): readonly ConditionOption[] {
    const field = this.fieldOf(name);
    return operatorsByType[field?.type ?? "string"].map((operator) => ({
      value: operator,
      label: operatorLabel(operator, field?.valueSource !== undefined),
    }));
  }

  /** None where the value is typed. */
  valueOptions({ field: name, op, value }: PolicyCondition): readonly ConditionOption[] {
    const { enumValues = [], valueSource } = this.fieldOf(name) ?? {};
    if (valueSource) {
      const names = this.readNames()[valueSource];
      // One that was typed before there was a list still counts.
      const isTyped = value && names.length > 0 && !names.some((name) => name.value === value);
      return isTyped ? [...names, { value, label: value }] : names;
    }
    if (enumValues.length === 0) return [];
    // What was typed for several may be none of them, and can be taken out.
    const values = new Set([...enumValues, ...(op === "oneOf" ? listedValues(value) : [])]);
    return Array.from(values, (one) => ({ value: one, label: policyValueLabel(one) }));
  }

  private isFree({ name, valueSource }: PolicyField): boolean {
    return !valueSource || !this.rows.some(({ field }) => field === name);
  }

  private fieldOf(name: string): PolicyField | undefined {
    return this.fields.find((field) => field.name === name);
  }
}

/** The values of a condition with "is one of". */
export function listedValues(value: string): string[] {
  return value
    .split(",")
    .map((one) => one.trim())
    .filter(Boolean);
}

function emptyCondition({ name, type }: PolicyField): PolicyCondition {
  return { field: name, op: operatorsByType[type][0] ?? "eq", value: "" };
}
