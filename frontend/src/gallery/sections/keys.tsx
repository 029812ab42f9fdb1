/*
 * Registers a few global chords and shows the last one pressed, next to a text field for trying
 * them while typing. A button opens a named shortcut layer whose Escape handler closes it again
 * and reports itself as the last chord.
 */
import { useState } from "react";
import { formatShortcutDisplay } from "#shared/runtime/ground/shortcuts/shortcut-display.ts";
import { Button } from "../../components/button/button.tsx";
import { TextInput } from "../../components/field/text-input.ts";
import { useShortcutLayer, useShortcuts } from "../../components/shortcut/use-shortcut.ts";
import { gallery } from "../gallery-state.ts";
import { type GallerySection, Sample } from "../section.tsx";

/**
 * Feeds both the registration and the displayed list, so the two can't differ.
 */
const chords = ["mod+c", "mod+k", "mod+shift+[", "alt+t"];

const displayed = (chord: string) => formatShortcutDisplay(chord);

function Content() {
  const [lastChord, setLastChord] = useState("none");
  const [isLayerOpen, setLayerOpen] = useState(false);

  // Each handler closes over its own chord, so pressing "mod+k" stores exactly that text.
  useShortcuts(Object.fromEntries(chords.map((chord) => [chord, () => setLastChord(chord)])), {
    global: true,
  });
  // Hooks can't be called conditionally, so a closed layer is expressed by passing null as its
  // name.
  useShortcutLayer(isLayerOpen ? "gallery" : null, {
    escape: () => {
      setLayerOpen(false);
      setLastChord("escape");
      gallery.writeLine("layer: closed by Escape");
    },
  });

  return (
    <>
      <Sample name="useShortcuts">
        <span>Last chord: {lastChord}</span>
        <span>Registered: {chords.map(displayed).join(", ")}</span>
        <span>
          <TextInput aria-label="Keys" placeholder="Text keeps its own keys" />
        </span>
      </Sample>
      <Sample name="useShortcutLayer">
        <Button selected={isLayerOpen} onClick={() => setLayerOpen(true)}>
          Open layer
        </Button>
        {isLayerOpen && <span>The layer is open: Escape closes it, other keys do nothing.</span>}
      </Sample>
    </>
  );
}

export const section: GallerySection = { title: "Keys", Content };
