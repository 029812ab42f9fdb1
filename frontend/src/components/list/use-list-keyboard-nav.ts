import { useEffect, useEffectEvent } from "react";
import { textFields } from "#shared/runtime/ground/page/text-fields.ts";

interface ListKeyboardNavOptions<Item> {
  items: readonly Item[];
  selectedId: string | null | undefined;
  getId(item: Item): string;
  onSelect(id: string): void;
  /** Of a list that draws only the rows in view. */
  virtualizer?: { scrollToIndex(index: number, options: { align: "auto" }): void };
  enabled?: boolean;
}

const steps: Record<string, number> = { ArrowDown: 1, j: 1, ArrowUp: -1, k: -1 };

/** Moves the selection of a list by the arrows, "j" and "k", and round at its ends. */
export function useListKeyboardNav<Item>(options: ListKeyboardNavOptions<Item>) {
  const { items, selectedId, getId, onSelect, virtualizer, enabled = true } = options;

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const step = steps[event.key];
    // A menu above the list has letters and arrows of its own.
    const ownsKeys = `${textFields}, [role=menu]`;
    const isTaken = event.target instanceof Element && event.target.closest(ownsKeys);
    if (!step || isTaken || event.defaultPrevented) return;
    // With Control or Command, "k" is the palette's.
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    if (items.length === 0) return;
    const selected = items.findIndex((item) => getId(item) === selectedId);
    const from = selected === -1 && step < 0 ? 0 : selected;
    const index = (from + step + items.length) % items.length;
    onSelect(getId(items[index] as Item));
    virtualizer?.scrollToIndex(index, { align: "auto" });
  });

  useEffect(() => {
    if (!enabled) return;
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, [enabled]);
}
