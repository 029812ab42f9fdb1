import { computed } from "mobx";

/** Reads a value so that the observer runs again when the value changes, not when its inputs do. */
export function narrowed<Value>(read: () => Value): Value {
  return computed(read).get();
}
