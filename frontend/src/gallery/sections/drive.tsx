/*
 * Turns a nested table of made-up entries into the flat rows that the drive tree view draws. The
 * only changing state on this side is an observable set of toggled keys; rows are worked out from
 * it again at each read. Both the list and the selection take their rows from that one derivation,
 * so they agree on keys and order. Opening a file only writes to the log, while opening anything
 * else toggles its key.
 */
import { observable, runInAction } from "mobx";
import { useState } from "react";
import styled from "styled-components";
import type { FsNodeState } from "#shared/runtime/files/drive/availability.ts";
import type { DriveItem, DriveNodeType } from "#shared/runtime/files/drive/drive-items.ts";
import { fsNodeKey, LOAD_MORE_KEY_PREFIX } from "#shared/runtime/files/drive/node-keys.ts";
import { DriveSelection } from "#shared/runtime/files/drive/selection/drive-selection.ts";
import type { DriveFlatRow } from "#shared/runtime/files/drive/tree/drive-row.ts";
import { driveNodeFlags } from "#shared/runtime/files/drive/tree/node-flags.ts";
import { RowWarning } from "#shared/runtime/files/drive/tree/row-warning.ts";
import { DriveList, type RowsOfDrive } from "../../drive/drive-list.ts";
import { DriveTreeView } from "../../drive/drive-tree-view.tsx";
import { SidebarAside } from "../../main/sidebar/sidebar-aside.ts";
import { runtime } from "../../runtime.ts";
import { gallery } from "../gallery-state.ts";
import { type GallerySection, Sample } from "../section.tsx";

const Sidebar = styled(SidebarAside)`
  width: 300px;
  height: 420px;
`;

interface SampleEntry extends FsNodeState {
  name: string;
  type: DriveNodeType;
  /**
   * The starting state only; later toggles are held apart from the entries, which are never
   * changed.
   */
  isOpen?: boolean;
  /**
   * Left out, it means that the content is not known, and the row still counts as having children;
   * an empty array means known to be empty, and it doesn't.
   */
  below?: SampleEntry[];
  subtitle?: string;
}

const file = (name: string): SampleEntry => ({ name, type: "file" });
/**
 * A folder starts open when it is given at least one entry. The state is spread last, so its
 * fields win over the ones above.
 */
const folder = (name: string, below?: SampleEntry[], state: FsNodeState = {}): SampleEntry => ({
  name,
  type: "folder",
  isOpen: Boolean(below?.length),
  below,
  ...state,
});

const files = [
  folder("Loading", undefined, { fsStatus: "loading" }),
  folder("Out of reach", undefined, {
    fsStatus: "unavailable",
    fsUnavailableReason: "unreachable",
  }),
  folder("Empty", []),
  file(".hidden"),
  folder("Notes", [
    folder("Drafts", [file("engine.md"), file("looms.md")]),
    ...Array.from({ length: 20 }, (_, index) => file(`note-${index + 1}.txt`)),
    { name: "Load more…", type: "file" } as const,
  ]),
  file("figures.csv"),
];
/**
 * Mounts have no entries below, so toggling one flips its expanded flag without adding rows.
 */
const mount = { type: "mount", subtitle: "Engine" } as const;
const drive: SampleEntry[] = [
  { name: "Files", type: "storage", isOpen: true, below: files },
  { name: "On a sleeping computer", ...mount, fsStatus: "waking" },
  { name: "website", ...mount, fsStatus: "cloning" },
  { name: "Gone", ...mount, fsStatus: "unavailable", fsUnavailableReason: "no-computer" },
];

/** The rows of a made-up drive, with those below open folders. */
function rowsOf(
  entries: readonly SampleEntry[],
  above: DriveFlatRow | null,
  toggled: ReadonlySet<string>,
): DriveFlatRow[] {
  // What is left in `state` after the named fields, such as the status and its reason, goes onto
  // the row's node unchanged.
  return entries.flatMap(({ name, type, below, isOpen, subtitle, ...state }, index) => {
    const path = above ? `${above.node.fullPath}/${name}` : name;
    // Top entries use their bare name as key; those below get a node key made from their whole
    // path, so equal names in different folders don't clash.
    const place = above ? fsNodeKey("sample", path) : path;
    const key = name === "Load more…" ? `${LOAD_MORE_KEY_PREFIX}${path}` : place;
    const item: DriveItem = { id: key, type, name, path, parentPath: "" };
    // A toggle flips the starting state: "Notes" starts open, so true !== false gives open, and
    // once its key is in the set true !== true gives closed.
    const isExpanded = Boolean(isOpen) !== toggled.has(key);
    // `ancestorIsLast` holds one flag per ancestor, outermost first, so its length equals the
    // depth. For "engine.md" at depth 3 these are the flags of Files, Notes and Drafts, all false
    // as each has a later sibling.
    const row: DriveFlatRow = {
      key,
      node: { key, name, fullPath: path, type, item, ...state },
      depth: above ? above.depth + 1 : 0,
      isExpanded,
      hasChildren: type !== "file" && below?.length !== 0,
      isHidden: name.startsWith("."),
      subtitle,
      parentKey: above?.key,
      isFirst: index === 0,
      isLast: index === entries.length - 1,
      ancestorIsLast: above ? [...above.ancestorIsLast, above.isLast] : [],
      flags: driveNodeFlags(item, key, new Set(), new Set()),
    };
    // Each row comes right before its descendants, and the entries below a closed one are skipped
    // altogether.
    return [row, ...(isExpanded && below ? rowsOf(below, row, toggled) : [])];
  });
}

function sampleDrive(): RowsOfDrive {
  // Observable, so that whatever MobX tracks while reading the rows is run again after a toggle.
  const toggled = observable.set<string>();
  const rows = () => rowsOf(drive, null, toggled);
  return {
    get rows() {
      return rows();
    },
    selection: new DriveSelection(() => rows().map(({ key }) => key)),
    // `delete` returns true when the key was there, so `add` runs only when it was absent: the
    // first call adds the key, the second removes it.
    toggleExpanded: (key) => runInAction(() => toggled.delete(key) || toggled.add(key)),
    // Settles after a second without adding rows, which leaves time to see the waiting state.
    loadMore: () => new Promise((resolve) => setTimeout(resolve, 1000)),
    warning: new RowWarning(runtime),
  };
}

function Content() {
  // Built in the state initialiser so that it is made once; a new list at each render would lose
  // the toggles and the selection.
  const [list] = useState(() => {
    const rows = sampleDrive();
    const open = ({ key, node }: DriveFlatRow) => {
      if (node.type === "file") gallery.writeLine(`drive: open ${node.fullPath}`);
      else rows.toggleExpanded(key);
    };
    return new DriveList(rows, { open });
  });
  return (
    <Sample name="DriveTreeView">
      <Sidebar>
        <DriveTreeView list={list} />
      </Sidebar>
    </Sample>
  );
}

export const section: GallerySection = { title: "Drive", Content };
