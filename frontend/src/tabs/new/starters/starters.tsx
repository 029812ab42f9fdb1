/*
 * Joins the chip row, the examples and the gallery for one new tab. The chips change a shared
 * starter store or set the gallery category, and these two decide what is drawn beside them.
 * Examples need both a signed-in user and an active starter.
 */
import { observer } from "mobx-react-lite";
import { useMemo, useState } from "react";
import type { NewTabStore } from "#shared/runtime/workspace/new-tab/new-tab-store.ts";
import { NewTabStarters } from "#shared/runtime/workspace/new-tab/starters/new-tab-starters.ts";
import { onDemand } from "../../../components/on-demand.tsx";
import type { GalleryCategory } from "./example-gallery-modal.tsx";
import { StarterChipRow } from "./starter-chip-row.tsx";

const StarterExamples = onDemand(
  async () => (await import("./starter-examples.tsx")).StarterExamples,
);
const ExampleGalleryModal = onDemand(
  async () => (await import("./example-gallery-modal.tsx")).ExampleGalleryModal,
);

/** What stands under an empty composer: the chips, and the examples that they lead to. */
export const Starters = observer(function Starters({ tab }: { tab: NewTabStore }) {
  // Chips and examples must get the same store, or a chosen chip would not reach the examples.
  // Another one is made when `tab` changes.
  const starters = useMemo(() => new NewTabStarters(tab), [tab]);
  const [category, setCategory] = useState<GalleryCategory | null>(null);
  const onUsePrompt = (prompt: string) => {
    // The text goes in first, so that the end asked for next is the end of the new prompt.
    tab.input.setText(prompt);
    tab.input.requestFocusEnd();
  };
  return (
    <>
      <StarterChipRow starters={starters} onOpenGallery={setCategory} />
      {tab.runtime.session.isLoggedInAsUser && starters.activeStarterId && (
        <StarterExamples {...{ starters, onUsePrompt }} />
      )}
      {category && (
        <ExampleGalleryModal {...{ category, onUsePrompt }} onClose={() => setCategory(null)} />
      )}
    </>
  );
});
