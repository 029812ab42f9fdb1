/*
 * Shows the model menu with a very long list, and the picker for notification priority. Each keeps
 * its choice in local state, so the selection is visible after choosing, and a chosen model is
 * also written to the log together with its effort.
 */
import { useState } from "react";
import type { NotificationPriority } from "#shared/runtime/workspace/preferences/notification-priority.ts";
import { Button } from "../../components/button/button.tsx";
import { ModelMenu } from "../../components/model-picker/model-menu.tsx";
import { buildModelMenuRows } from "../../components/model-picker/model-rows.ts";
import { NotificationPriorityPicker } from "../../composer/toolbar/notification-priority-picker.tsx";
import { gallery } from "../gallery-state.ts";
import { type GallerySection, Sample } from "../section.tsx";

/**
 * Built once at module load, so that redrawing does not rebuild 300 rows. Ids count from 1 while
 * index counts from 0: the entries run from model-1 to model-300, and index < 3 recommends models
 * 1 to 3.
 */
const rows = buildModelMenuRows(
  Array.from({ length: 300 }, (_, index) => ({
    id: `model-${index + 1}`,
    name: `Model ${index + 1}`,
    provider: "gallery",
    subtitle: "Gallery",
    description: `Number ${index + 1} of a long list.`,
    contextWindow: 128_000,
    effortOptions: ["low", "high"],
    recommended: index < 3,
  })),
  { effortFor: () => "high", costTierFor: () => null },
);

function Content() {
  // Must equal one of the ids generated above, or the menu would open with no model selected.
  const [modelId, setModelId] = useState("model-1");
  const [priority, setPriority] = useState<NotificationPriority>("default");
  return (
    <>
      <Sample name="ModelMenu">
        <ModelMenu
          rows={rows}
          selectedModelId={modelId}
          searchPlaceholder="Search 300 models"
          trigger={() => <Button>Many models</Button>}
          onSelect={(chosenId, { effort }) => {
            setModelId(chosenId);
            gallery.writeLine(`model: ${chosenId} ${effort}`);
          }}
        />
      </Sample>
      <Sample name="NotificationPriorityPicker">
        <NotificationPriorityPicker priority={priority} onPriorityChange={setPriority} />
      </Sample>
    </>
  );
}

export const section: GallerySection = { title: "Composer controls", Content };
