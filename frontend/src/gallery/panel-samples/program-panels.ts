/*
 * Gives the dialogs of the program itself their gallery samples, as a table from content key to a
 * frame and a set of named states. The contents are imported as types only, so this table loads
 * none of their components; panelSample merely uses their props to check the states. A state holds
 * plain data without callbacks, because those come from the frame. The finished table is spread
 * into panelSamples, where a key that occurs again in a later table would replace the one here.
 */
import { PanelContentKey } from "#shared/types/overlay.ts";
import { noLosses } from "#shared/types/shell-dialogs.ts";
import type { Announcement } from "../../overlay/dialogs/announcement.tsx";
import type { ConfirmDialog } from "../../overlay/dialogs/confirm-dialog.tsx";
import type { CreateDatabase, RenameDatabase } from "../../overlay/dialogs/database-dialogs.tsx";
import type { PickerDialog } from "../../overlay/dialogs/picker-dialog.tsx";
import type { QuitDialog } from "../../overlay/dialogs/quit-dialog.tsx";
import type { WhatsNew } from "../../overlay/dialogs/whats-new.tsx";
import type { ImageCrop } from "../../overlay/image-crop/image-crop.tsx";
import type { ImageLightbox } from "../../overlay/image-lightbox.tsx";
import type { ReportIssue } from "../../overlay/report/report-issue.tsx";
import type { Messenger } from "../../overlay/support/messenger.tsx";
import { samplePicture } from "../sample-picture.ts";
import { panelSample } from "./panel-sample.ts";

/**
 * Shared by both ReportIssue states: empty passes this very object, while busy copies it and
 * replaces body and submitting, so mentionSearchResponse stays null in both.
 */
const report = { body: "", submitting: false, mentionSearchResponse: null };

/**
 * Markdown with one of each block to look at: headings, a link, a list, inline code and a table
 * whose Turns column is aligned right by its closing colon. The backticks are escaped because a
 * bare one would end the template string.
 */
const releaseNotes = `# The mill counts twice

Cards are counted before and after each run. [Read more](https://example.com/mill)

## Fixed

- Looms keep their pattern over night.
- \`mill --dry\` leaves the store alone.

| Wheel | Turns |
| ----- | ----: |
| Left  |    12 |
`;

/**
 * The type argument of panelSample has to be written out: it can't be inferred from the states,
 * and the fallback has props of type never, which no state would fit. In the danger state,
 * confirmMatch repeats the name in the title. The missing picture carries the text "none" as its
 * PNG data, so it can't be decoded and shows the failing case. In "one window", downloads stands
 * after the spread of noLosses so that its one film is kept whatever noLosses holds.
 */
export const programPanels = {
  [PanelContentKey.Announcement]: panelSample<typeof Announcement>(
    { kind: "modal", maxWidth: 440 },
    {
      card: { title: "The mill counts twice", subtitle: "Cards are counted before each run." },
      "without a subtitle": { title: "The mill counts twice", subtitle: "" },
    },
  ),
  [PanelContentKey.ConfirmDialog]: panelSample<typeof ConfirmDialog>(
    { kind: "modal", maxWidth: 440 },
    {
      question: { title: "Replace the file?", description: "Another one has this name." },
      danger: {
        title: "Delete “Engine”?",
        description: "It goes with everything in it.",
        confirmLabel: "Delete",
        confirmMatch: "Engine",
        danger: true,
      },
      busy: { title: "Delete the folder?", confirmLabel: "Delete", danger: true, loading: true },
    },
  ),
  [PanelContentKey.CreateDatabase]: panelSample<typeof CreateDatabase>(
    { kind: "modal", maxWidth: 420 },
    {
      empty: { busy: false, error: null },
      busy: { busy: true, error: null },
      refused: { busy: false, error: "A database has this name already." },
    },
  ),
  [PanelContentKey.RenameDatabase]: panelSample<typeof RenameDatabase>(
    { kind: "modal", maxWidth: 420 },
    {
      name: { currentName: "customer-data", busy: false, error: null },
      busy: { currentName: "customer-data", busy: true, error: null },
    },
  ),
  [PanelContentKey.Intercom]: panelSample<typeof Messenger>(
    {
      kind: "widget",
      width: 500,
      height: 750,
      hitTestInsets: { left: 28, top: 20 },
      focusOnOpen: false,
    },
    {
      "nobody signed in": {
        appId: "local000",
        action: "show",
        userId: "ada",
        email: "ada@example.com",
        name: "Ada",
        userJwt: "",
        env: "local",
      },
    },
  ),
  [PanelContentKey.ImageCrop]: panelSample<typeof ImageCrop>(
    { kind: "modal", maxWidth: 420 },
    {
      round: { title: "Crop profile picture", imageUrl: samplePicture },
      square: { title: "Crop space logo", imageUrl: samplePicture, cropShape: "rect" },
      "missing picture": { title: "Crop space logo", imageUrl: "data:image/png,none" },
    },
  ),
  [PanelContentKey.ImageLightbox]: panelSample<typeof ImageLightbox>(
    { kind: "modal", maxWidth: 1200, overflow: "visible" },
    { picture: { src: samplePicture, alt: "A field of colours" } },
  ),
  [PanelContentKey.PickerDialog]: panelSample<typeof PickerDialog>(
    { kind: "modal", maxWidth: 320 },
    {
      options: {
        title: "What now?",
        options: [
          { id: "go", label: "Go there", sublabel: "Opens the folder", iconName: "arrow-right" },
          { id: "copy", label: "Copy", iconName: "copy" },
        ],
      },
    },
  ),
  [PanelContentKey.QuitDialog]: panelSample<typeof QuitDialog>(
    { kind: "modal", maxWidth: 400 },
    {
      "one window": { windowCount: 1, ...noLosses, downloads: ["film.mkv"] },
      "three windows": {
        windowCount: 3,
        endingShells: ["npm test -- --watch", "bash"],
        typedPages: ["Guest book"],
        downloads: ["film.mkv"],
        uploads: ["plan.pdf"],
      },
    },
  ),
  [PanelContentKey.ReportIssue]: panelSample<typeof ReportIssue>(
    { kind: "modal", maxWidth: 480, overflow: "visible" },
    {
      empty: report,
      busy: { ...report, body: "The mill counts the cards twice.", submitting: true },
    },
  ),
  [PanelContentKey.WhatsNew]: panelSample<typeof WhatsNew>(
    { kind: "modal", maxWidth: 540 },
    { notes: { title: "What's new", body: releaseNotes } },
  ),
};
