import { useEffect, useMemo, useState } from "react";

const holdMs = 1800;

/**
 * After a click on a close button the slots keep their width for a while, so that the next tab's
 * button comes to lie under the pointer.
 */
export function useTabCloseMode() {
  const [held, setHeld] = useState<{ slotCount: number } | null>(null);
  useEffect(() => {
    if (!held) return;
    const timer = setTimeout(() => setHeld(null), holdMs);
    return () => clearTimeout(timer);
  }, [held]);

  const actions = useMemo(
    () => ({
      enter: (slotCount: number) => setHeld((was) => ({ slotCount: was?.slotCount ?? slotCount })),
      leave: () => setHeld(null),
    }),
    [],
  );
  return { heldSlotCount: held?.slotCount, ...actions };
}
