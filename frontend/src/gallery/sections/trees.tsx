/*
 * Lays out the parts that sidebar trees are built from, with fixed data, so that their states can
 * be compared. The samples go from single rows and guide lines to whole sections, a long tree with
 * sticky folders and a selectable list. The selection lives in a SelectionModel that the clicks
 * and the shortcuts share, while the rows, the lines and the long tree hold no state here.
 * Sections are described by plain objects, whose handlers write a line to the gallery or are left
 * empty.
 */
import { FileIcon } from "@phosphor-icons/react/File";
import { FolderIcon } from "@phosphor-icons/react/Folder";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { SpinnerGapIcon } from "@phosphor-icons/react/SpinnerGap";
import { TrashIcon } from "@phosphor-icons/react/Trash";
import { observer } from "mobx-react-lite";
import { type ComponentProps, type ReactNode, useState } from "react";
import styled from "styled-components";
import { SelectionModel } from "#shared/runtime/ground/stores/selection-model.ts";
import { RowActionButton } from "../../components/row-actions/row-action-button.tsx";
import {
  routeSelectionClick,
  useSelectionShortcuts,
} from "../../components/shortcut/selection-shortcuts.ts";
import { computerTreeIcon } from "../../components/tree/computer/computer-tree-icon.tsx";
import {
  type TerminalRows,
  TerminalsTreeSection,
} from "../../components/tree/computer/terminals-tree-section.tsx";
import type { TreeItem } from "../../components/tree/section/tree-item.ts";
import { TreeSection } from "../../components/tree/section/tree-section.tsx";
import { TreeGuideCorner, TreeGuideLine, TreeLines } from "../../components/tree/tree-lines.tsx";
import {
  TreeBody,
  TreeEmptyState,
  TreeLoadingState,
  TreePanel,
  TreePanelHeader,
  TreePanelHeaderActions,
  TreePanelHeaderButton,
  TreePanelScroll,
  TreePanelTitle,
  TreeStickyGroup,
  TreeStickyLayer,
  TreeStickyRow,
  TreeVirtualSizer,
  TreeVirtualWindow,
} from "../../components/tree/tree-panel.tsx";
import {
  TreeDragPreview,
  TreeFoldIcon,
  TreeRenameInput,
  TreeRow,
  TreeRowHoverSlot,
  TreeRowIcon,
  TreeRowLabel,
  TreeRowLabelText,
  TreeRowMenuButton,
  TreeRowPillButton,
  TreeRowPillLabel,
  TreeRowSecondaryText,
  TreeRowSpinner,
  TreeRowTrailing,
  TreeStatusPill,
  TreeSubRow,
} from "../../components/tree/tree-row.tsx";
import { TreeRowContainer } from "../../components/tree/tree-row-container.tsx";
import { gallery } from "../gallery-state.ts";
import { type GallerySection, Sample } from "../section.tsx";

/**
 * A narrow, fixed width leaves long labels too little room, so that it shows which text gives way.
 */
const Sidebar = styled.div`
  width: 300px;
  background: var(--bg-sidebar);
`;

/**
 * The text part of a row, shared by the samples. Without a secondary text its element is left out,
 * not rendered empty.
 */
function Label({ children, secondary }: { children: ReactNode; secondary?: string }) {
  return (
    <TreeRowLabel>
      <TreeRowLabelText>{children}</TreeRowLabelText>
      {secondary && <TreeRowSecondaryText>{secondary}</TreeRowSecondaryText>}
    </TreeRowLabel>
  );
}

/**
 * Each entry pairs a label with the container props that bring about the state. The label doubles
 * as the React key, so no two may be equal.
 */
const states: [name: string, ComponentProps<typeof TreeRowContainer>][] = [
  ["Uploading", { isUploading: true }],
  ["Hidden", { hidden: true }],
  ["Dragged", { isDragging: true }],
  ["Dropped on", { isOver: true }],
  ["With an open menu", { isContextTarget: true }],
];

/**
 * The rows for the states come from the table. Those after them are written out, since each
 * combines different parts: a closed folder with a count and a menu button, a rename field beside
 * a spinner, the tones of the pills, and the buttons. No handlers are passed, so the buttons are
 * there to be looked at.
 */
function Rows() {
  return (
    <Sample name="TreeRow">
      <Sidebar>
        <TreePanel>
          <TreePanelHeader>
            <TreePanelTitle>TreePanelTitle</TreePanelTitle>
            <TreePanelHeaderActions>
              <TreePanelHeaderButton active aria-label="Add">
                <PlusIcon />
              </TreePanelHeaderButton>
            </TreePanelHeaderActions>
          </TreePanelHeader>
          <TreePanelScroll>
            <TreeBody>
              {states.map(([name, state]) => (
                <TreeRowContainer key={name} {...state}>
                  <TreeRow depth={0}>
                    <TreeRowIcon>
                      <FileIcon />
                    </TreeRowIcon>
                    <Label secondary="secondary text">{name}</Label>
                  </TreeRow>
                </TreeRowContainer>
              ))}
              <TreeRowContainer>
                <TreeRow depth={1}>
                  <TreeRowIcon>
                    <TreeFoldIcon isExpanded={false}>
                      <FolderIcon />
                    </TreeFoldIcon>
                  </TreeRowIcon>
                  <Label secondary="a long text that gives up its width first">Folder</Label>
                  <TreeRowTrailing>3</TreeRowTrailing>
                  <TreeRowMenuButton aria-label="More">⋯</TreeRowMenuButton>
                </TreeRow>
              </TreeRowContainer>
              <TreeRowContainer>
                <TreeRow depth={0}>
                  <TreeRowIcon>
                    <TreeRowSpinner>
                      <SpinnerGapIcon />
                    </TreeRowSpinner>
                  </TreeRowIcon>
                  <TreeRenameInput defaultValue="TreeRenameInput" aria-label="Name" />
                  <RowActionButton aria-label="Delete">
                    <TrashIcon />
                  </RowActionButton>
                </TreeRow>
              </TreeRowContainer>
              <TreeRowContainer>
                <TreeRow depth={0}>
                  <Label>Pills</Label>
                  <TreeStatusPill $tone="good">good</TreeStatusPill>
                  <TreeStatusPill $tone="warn">warn</TreeStatusPill>
                  <TreeStatusPill $tone="bad">bad</TreeStatusPill>
                </TreeRow>
              </TreeRowContainer>
              <TreeRowContainer>
                <TreeRow depth={0}>
                  <Label>Buttons</Label>
                  <TreeRowPillButton $tone="app-ready">
                    <TreeRowPillLabel>Open the app</TreeRowPillLabel>
                  </TreeRowPillButton>
                  <TreeRowPillButton disabled>Busy</TreeRowPillButton>
                  <TreeRowHoverSlot>
                    <RowActionButton aria-label="Delete">
                      <TrashIcon />
                    </RowActionButton>
                  </TreeRowHoverSlot>
                </TreeRow>
              </TreeRowContainer>
            </TreeBody>
          </TreePanelScroll>
        </TreePanel>
      </Sidebar>
      <TreeDragPreview>
        <FileIcon /> TreeDragPreview
      </TreeDragPreview>
      <Sidebar>
        <TreeEmptyState>TreeEmptyState</TreeEmptyState>
        <TreeLoadingState>TreeLoadingState</TreeLoadingState>
      </Sidebar>
    </Sample>
  );
}

/**
 * Rows in the order in which a tree lists them. The number of flags is the depth, and a flag is
 * true where the branch at that level has no sibling below. "Its last child" has [false, true]:
 * its parent is followed by "Last child", but nothing follows on its own level.
 */
const nested: [name: string, lineLevels: boolean[]][] = [
  ["Root", []],
  ["First child", [false]],
  ["Its child", [false, false]],
  ["Its last child", [false, true]],
  ["Last child", [true]],
  ["Child of the last", [true, true]],
];

/**
 * Draws the same rows once for each variant, to compare the two. The last flag of a row decides
 * whether its own line goes on: [false, true] gives currentHasAfter false, [false] gives true. The
 * root has no flags, so at(-1) is undefined and the result is true.
 */
function Lines() {
  return (
    <Sample name="TreeLines">
      {(["lines", "indent"] as const).map((variant) => (
        <Sidebar key={variant}>
          {nested.map(([name, lineLevels]) => (
            <TreeRowContainer key={name}>
              <TreeSubRow>
                <TreeLines
                  lineLevels={lineLevels}
                  variant={variant}
                  currentHasBefore
                  currentHasAfter={!lineLevels.at(-1)}
                  Line={TreeGuideLine}
                  Corner={TreeGuideCorner}
                />
                <TreeRowIcon>
                  <TreeFoldIcon isExpanded>
                    <FolderIcon />
                  </TreeFoldIcon>
                </TreeRowIcon>
                <Label>{name}</Label>
              </TreeSubRow>
            </TreeRowContainer>
          ))}
        </Sidebar>
      ))}
    </Sample>
  );
}

/**
 * In pixels. LongTree computes its heights from this, so it must match the height at which a row
 * is drawn, or the sticky folders would drift away from their rows.
 */
const rowHeight = 28;
const folders = ["First folder", "Second folder"];
/**
 * "File 1" to "File 9", the names that both folders share.
 */
const files = Array.from({ length: 9 }, (_, index) => `File ${index + 1}`);

/**
 * Serves for the scrolled rows as well as for the sticky folders above them, so that the two look
 * alike.
 */
function PlainRow({ name, depth }: { name: string; depth: number }) {
  return (
    <TreeRowContainer>
      <TreeRow depth={depth}>
        <Label>{name}</Label>
      </TreeRow>
    </TreeRowContainer>
  );
}

/** The folder of the rows in sight stays at the top. */
function LongTree() {
  // One folder row and nine files make 10 * 28 = 280 pixels, so the sizer is 560 high in a sidebar
  // of 140, or five rows. The sticky layer repeats each folder row in a group of the same 280
  // pixels, which keeps it in step with the rows that it stands for. Both folders hold the same
  // file names, so a row's key has to begin with its folder.
  const folderHeight = (files.length + 1) * rowHeight;
  // All 20 rows are rendered at once, so this shows the sticky layer and not the skipping of rows
  // out of sight.
  return (
    <Sample name="TreeStickyRow">
      <Sidebar style={{ height: 5 * rowHeight }}>
        <TreePanel>
          <TreePanelScroll>
            <TreeVirtualSizer style={{ height: folders.length * folderHeight }}>
              <TreeVirtualWindow>
                {folders.map((folder) =>
                  [folder, ...files].map((name) => (
                    <PlainRow key={folder + name} name={name} depth={name === folder ? 0 : 1} />
                  )),
                )}
              </TreeVirtualWindow>
              <TreeStickyLayer>
                {folders.map((folder) => (
                  <TreeStickyGroup key={folder} style={{ height: folderHeight }}>
                    <TreeStickyRow stickyTop={0} rowHeight={rowHeight}>
                      <PlainRow name={folder} depth={0} />
                    </TreeStickyRow>
                  </TreeStickyGroup>
                ))}
              </TreeStickyLayer>
            </TreeVirtualSizer>
          </TreePanelScroll>
        </TreePanel>
      </Sidebar>
    </Sample>
  );
}

/**
 * The one list behind the model, the shortcuts and the rendered rows. They have to agree on the
 * order, or ranges and neighbours would not match what is on the screen.
 */
const selectable = ["One", "Two", "Three", "Four", "Five"];

/**
 * As an observer it renders the rows again when the selection that they read changes, though the
 * model stays the same object.
 */
const Selection = observer(function Selection() {
  // Three neighbours are selected at first, so that the start, the middle and the end of a joined
  // block show at once: Two has a selected row after it, Three has one on both sides and Four has
  // one before it.
  const [selection] = useState(() => {
    const model = new SelectionModel(() => selectable);
    model.selectMultiple(["Two", "Three", "Four"]);
    return model;
  });
  // Keys and clicks work on the same model: this hook takes the keys, routeSelectionClick the
  // clicks.
  useSelectionShortcuts({ selection, getVisibleIds: () => selectable, scope: "gallery tree" });
  return (
    <Sample name="SelectionModel">
      <Sidebar>
        {selectable.map((id) => (
          <TreeRowContainer
            key={id}
            selected={selection.isSelected(id)}
            prevSelected={selection.isPrevSelected(id)}
            nextSelected={selection.isNextSelected(id)}
            onClick={(event) => routeSelectionClick(selection, id, event)}
          >
            <TreeRow depth={0}>
              <Label>{id}</Label>
            </TreeRow>
          </TreeRowContainer>
        ))}
      </Sidebar>
    </Sample>
  );
});

/**
 * Shared by the row with a menu and the row that is still starting.
 */
const stop = { label: "Stop", onSelect: () => gallery.writeLine("tree action: Stop") };
/**
 * Shows a disabled entry in the menu, so its handler has nothing to do.
 */
const wipe = { label: "Wipe", disabled: true, onSelect() {} };
const icon = <FolderIcon />;

/**
 * One item has a menu and children, one reacts to a click itself, and one is loading and has no
 * icon. The long sublabel of the first competes with its label for the width.
 */
const machines: TreeItem[] = [
  {
    id: "menu",
    icon,
    label: "With a menu",
    sublabel: "~/projects/analytical-engine/notes",
    tooltip: "A click offers its actions",
    actions: [stop, wipe],
    children: [
      { id: "up", icon, label: "Running", labelColor: "green" },
      { id: "down", icon, label: "Stopped", sublabel: "failed", sublabelColor: "red" },
    ],
  },
  { id: "click", icon, label: "With a click", onClick: () => gallery.writeLine("tree click") },
  { id: "busy", label: "Starting", loading: true, actions: [stop] },
];

const addMachine = { label: "Add a machine", onSelect: () => gallery.writeLine("tree create") };
/**
 * The action itself does nothing here; its menu offers the one that writes to the gallery.
 */
const startOne = { label: "Start one", onSelect() {}, menuActions: [addMachine] };

/**
 * The rows say what is drawn, the entries which sessions exist. The id "first" is in both, while
 * the row for a new terminal has no entry, as there is no session behind it.
 */
const terminal: TerminalRows = {
  treeRows: [
    {
      id: "first",
      icon: "terminal",
      label: "zsh",
      sublabel: "~/notes",
      actions: [
        { id: "open", label: "Open" },
        { id: "kill", label: "Kill", destructive: true },
      ],
    },
    { id: "__create_terminal_session__", icon: "plus", label: "New terminal", actions: [] },
  ],
  entries: [{ id: "first" }],
  // Nothing is created, opened or killed: each call leaves a line in the gallery, and the rows
  // stay as they are.
  create: () => gallery.writeLine("terminal: create"),
  open: ({ id }) => gallery.writeLine(`terminal: open ${id}`),
  kill: (id) => gallery.writeLine(`terminal: kill ${id}`),
};

/**
 * Built once, as the module loads. Each name is the id, the label and the argument for the icon,
 * so a row names the icon that it shows.
 */
const namedIcons = ["active-dot", "status-dot", "browser", "monitor", "package", "caret-down"].map(
  (name) => ({ id: name, label: name, icon: computerTreeIcon(name) }),
);

/**
 * Of the four sections, the machines alone are given defaultExpanded. The one without items gets
 * content for the empty case, and its action brings a menu along.
 */
function Sections() {
  return (
    <Sample name="TreeSection">
      <Sidebar>
        <TreeSection
          id="machines"
          title="Machines"
          icon={icon}
          items={machines}
          createAction={addMachine}
          defaultExpanded
        />
        <TreeSection
          id="nothing"
          title="Without items"
          emptyContent={<TreeEmptyState>Nothing runs</TreeEmptyState>}
          createAction={startOne}
        />
        <TerminalsTreeSection terminal={terminal} computerId="sample" />
        <TreeSection id="icons" title="computerTreeIcon" items={namedIcons} />
      </Sidebar>
    </Sample>
  );
}

function Content() {
  return (
    <>
      <Rows />
      <Lines />
      <Sections />
      <LongTree />
      <Selection />
    </>
  );
}

export const section: GallerySection = { title: "Trees", Content };
