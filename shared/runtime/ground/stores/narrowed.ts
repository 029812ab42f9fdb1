import { computed } from "mobx";

/** Reads a value so that the observer runs again when the value changes, not when its inputs do. */
export function narrowed<Value>(
  read: () => Value,
  equals?: (a: Value, b: Value) => boolean,
): Value {
  return computed(read, { equals }).get();
}
