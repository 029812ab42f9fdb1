/*
 * Puts the menu variants side by side: dropdown, context, native where possible, in-page glass,
 * and a bare Radix menu as a yardstick. One set of entries, with its zoom state, is made by a hook
 * and shown in both the first dropdown and the context menu. Most entries report their selection
 * to the gallery log through a shared helper. A long menu and one that changes by itself try out
 * size and updates.
 */
import { observer } from "mobx-react-lite";
import { DropdownMenu as Primitive } from "radix-ui";
import { type ReactNode, useEffect, useState } from "react";
import styled from "styled-components";
import { Button } from "../../components/button/button.tsx";
import { TextInput } from "../../components/field/text-input.ts";
import {
  BrowserContextMenu,
  BrowserContextMenuContent,
  BrowserContextMenuTrigger,
} from "../../components/menu/browser-context-menu.tsx";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "../../components/menu/browser-dropdown-menu.tsx";
import {
  GlassMenu,
  GlassMenuContent,
  GlassMenuItem,
  GlassMenuLabel,
  GlassMenuPortal,
  GlassMenuSeparator,
  GlassMenuTrigger,
} from "../../components/menu/glass-menu.tsx";
import {
  BrowserMenuControls,
  BrowserMenuIdentity,
  BrowserMenuItem,
  BrowserMenuLabel,
  BrowserMenuSeparator,
  BrowserMenuSubmenu,
} from "../../components/menu/menu-elements.tsx";
import {
  ContextMenuTrigger,
  DropdownMenuTrigger,
} from "../../components/menu/native-menu-triggers.tsx";
import { gallery } from "../gallery-state.ts";
import { type GallerySection, Sample } from "../section.tsx";

const Area = styled.div`
  display: grid;
  gap: 8px;
  width: 260px;
  padding: 12px;
  border: 1px dashed var(--border-strong);
`;

/**
 * Used by both the app's long menu and the bare one, so that a comparison of speed is between
 * equal numbers of entries with equal labels.
 */
const longMenu = Array.from({ length: 200 }, (_, index) => `Entry ${index + 1}`);

/**
 * `as const` keeps the type names literal, which lets the triggers tell items from separators. The
 * list is plain data rather than elements, and nothing here updates it: "Wrap lines" stays checked
 * whatever is chosen.
 */
const simpleItems = [
  { type: "item", id: "open", label: "Open", shortcut: "⌘O" },
  { type: "item", id: "wrap", label: "Wrap lines", checked: true },
  { type: "separator" },
  { type: "item", id: "never", label: "Never", enabled: false },
] as const;

/**
 * Returns a handler instead of logging at once, so it can be given straight to `onSelect`.
 * Triggers that report an id call the result immediately, `select(id)()`; for "Wrap lines" the log
 * then reads "menu select: wrap", with the id and not the label.
 */
const select = (label: string) => () => gallery.writeLine(`menu select: ${label}`);

/**
 * Has to be an observer because `useAllEntries` runs as part of this render and reads the
 * gallery's name.
 */
const Menus = observer(function Menus() {
  // Called once and used twice, so the dropdown and the context menu share a zoom level: a change
  // made in one is there when the other opens.
  const entries = useAllEntries();
  return (
    <>
      <Sample name="Menu">
        <DropdownMenu label="Menu">{entries}</DropdownMenu>
        <DropdownMenu label="Long menu">
          {longMenu.map((label) => (
            <BrowserMenuItem key={label} onSelect={select(label)}>
              {label}
            </BrowserMenuItem>
          ))}
        </DropdownMenu>
        <LiveMenu />
        <DropdownMenu label="Picker" appearance="picker">
          <BrowserMenuItem checked>Chosen</BrowserMenuItem>
          <BrowserMenuSeparator />
          <BrowserMenuItem checked={false}>Other</BrowserMenuItem>
        </DropdownMenu>
        <BrowserContextMenu>
          <BrowserContextMenuTrigger>
            <Area>
              Right click here
              <TextInput aria-label="Field in the area" />
            </Area>
          </BrowserContextMenuTrigger>
          <BrowserContextMenuContent>{entries}</BrowserContextMenuContent>
        </BrowserContextMenu>
      </Sample>
      <Sample name="DropdownMenuTrigger">
        <DropdownMenuTrigger items={simpleItems} align="end" onSelect={(id) => select(id)()}>
          <Button>Native where possible</Button>
        </DropdownMenuTrigger>
      </Sample>
      <Sample name="ContextMenuTrigger">
        <ContextMenuTrigger items={simpleItems} onSelect={(id) => select(id)()}>
          <Area>Right click: native where possible</Area>
        </ContextMenuTrigger>
      </Sample>
      <Sample name="GlassMenu">
        <InPageMenu />
      </Sample>
      <Sample name="Bare menu, to compare speeds">
        <BareMenu />
      </Sample>
    </>
  );
});

interface DropdownMenuProps {
  label: string;
  appearance?: "default" | "picker";
  children: ReactNode;
}

/**
 * Saves the samples from repeating the trigger and content around their entries. The children go
 * to the content as they are, with no component between, and a missing appearance is passed on as
 * undefined.
 */
function DropdownMenu({ label, appearance, children }: DropdownMenuProps) {
  return (
    <BrowserDropdownMenu appearance={appearance}>
      <BrowserDropdownMenuTrigger>
        <Button>{label}</Button>
      </BrowserDropdownMenuTrigger>
      <BrowserDropdownMenuContent>{children}</BrowserDropdownMenuContent>
    </BrowserDropdownMenu>
  );
}

/**
 * Changes while it is open: the running time is a new label each second, and "Even" comes and
 * goes, there at 0, gone at 1, back at 2. The count is kept here and not in `Menus`, so a tick
 * doesn't render the other samples again.
 */
function LiveMenu() {
  const [seconds, setSeconds] = useState(0);

  useEffect(() => {
    // The effect runs only on mount and so would see `seconds` as 0 for good; adding to the count
    // that React passes in is what lets it go past 1.
    const timer = setInterval(() => setSeconds((count) => count + 1), 1000);
    // The timer runs whether or not the menu is open, and stops when the section is left.
    return () => clearInterval(timer);
  }, []);

  return (
    <DropdownMenu label="Live menu">
      <BrowserMenuItem onSelect={select("Stop")}>Stop</BrowserMenuItem>
      <BrowserMenuItem onSelect={select("Running")}>{`Running for ${seconds} s`}</BrowserMenuItem>
      {seconds % 2 === 0 && <BrowserMenuItem>Even</BrowserMenuItem>}
    </DropdownMenu>
  );
}

/**
 * Shows a label, a plain item, a disabled one and a dangerous one. "Low" has no handler, as it is
 * disabled, so only the other two can write to the log.
 */
function InPageMenu() {
  return (
    <GlassMenu modal={false}>
      <GlassMenuTrigger asChild>
        <Button>In the page</Button>
      </GlassMenuTrigger>
      <GlassMenuPortal>
        <GlassMenuContent align="start" sideOffset={4} loop>
          <GlassMenuLabel>Priority</GlassMenuLabel>
          <GlassMenuItem onSelect={select("High")}>High</GlassMenuItem>
          <GlassMenuItem disabled>Low</GlassMenuItem>
          <GlassMenuSeparator />
          <GlassMenuItem danger onSelect={select("None")}>
            None
          </GlassMenuItem>
        </GlassMenuContent>
      </GlassMenuPortal>
    </GlassMenu>
  );
}

/**
 * Uses the Radix parts directly, without the app's styles or wrappers, so that the time these add
 * can be told from that of Radix itself. Its items have no handler, and choosing one leaves no
 * line in the log.
 */
function BareMenu() {
  return (
    <Primitive.Root modal={false}>
      <Primitive.Trigger>Bare long menu</Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content>
          {longMenu.map((label) => (
            <Primitive.Item key={label}>{label}</Primitive.Item>
          ))}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}

/** Menus read their entries from the elements themselves, so a component can't hold them. */
function useAllEntries(): ReactNode {
  // A hook's state belongs to the component that calls it, here `Menus`. A new zoom therefore
  // renders that component again and gives both menus new elements.
  const [zoom, setZoom] = useState(100);
  // `zoom` stays at the value of this render after it is set, so the sum is repeated for the log:
  // from 100, a change of -10 stores 90 and logs "menu invoke: 90%".
  const changeZoom = (change: number) => {
    setZoom(zoom + change);
    gallery.writeLine(`menu invoke: ${zoom + change}%`);
  };
  return (
    <>
      <BrowserMenuIdentity
        label={gallery.name}
        description="Space of one"
        avatar={{ seed: gallery.name, label: gallery.name, kind: "space" }}
      />
      <BrowserMenuSeparator />
      <BrowserMenuItem icon="plus" shortcut="⌘N" onSelect={select("New")}>
        New
      </BrowserMenuItem>
      <BrowserMenuItem icon="gear" onSelect={select("Rename")}>
        Rename
      </BrowserMenuItem>
      <BrowserMenuItem checked onSelect={select("Pinned")}>
        Pinned
      </BrowserMenuItem>
      <BrowserMenuItem disabled onSelect={select("Disabled")}>
        Disabled
      </BrowserMenuItem>
      <BrowserMenuSubmenu label="Move to" sublabel="Drive" icon="folder">
        <BrowserMenuLabel>Folders</BrowserMenuLabel>
        <BrowserMenuItem onSelect={select("Documents")}>Documents</BrowserMenuItem>
        <BrowserMenuItem onSelect={select("Pictures")}>Pictures</BrowserMenuItem>
      </BrowserMenuSubmenu>
      <BrowserMenuControls
        label="Zoom"
        valueLabel={`${zoom}%`}
        leadingAction={{ id: "zoom-out", label: "−", onSelect: () => changeZoom(-10) }}
        trailingAction={{ id: "zoom-in", label: "+", onSelect: () => changeZoom(10) }}
      />
      <BrowserMenuSeparator />
      <BrowserMenuItem danger icon="x" onSelect={select("Delete")}>
        Delete
      </BrowserMenuItem>
    </>
  );
}

export const section: GallerySection = { title: "Menus", Content: Menus };
