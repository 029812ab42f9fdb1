/*
 * Draws the avatars, tiles and icons side by side in their sizes, shapes and fallbacks. The fixed
 * inputs are tables built once at module level, and Pictures maps over them. Whatever depends on
 * the gallery's name is built while rendering, so the same name runs through letters, seeds and
 * app ids. Table entries also serve as React keys, so no entry may occur twice in its table.
 */
import { observer } from "mobx-react-lite";
import { staticTabIcons, type TabIcon } from "#shared/runtime/ground/icons/tab-icon.ts";
import { AgentFace } from "../../components/avatar/agent-face.tsx";
import { AppLetterTile } from "../../components/avatar/app-letter-tile.tsx";
import { Avatar } from "../../components/avatar/avatar.tsx";
import { LetterTile } from "../../components/avatar/letter-tile.tsx";
import { AppIcon } from "../../components/icon/app-icon.tsx";
import { ChipIcon, chipIconNames } from "../../components/icon/chip-icon.tsx";
import { DriveItemIcon, DriveTypeIcon } from "../../components/icon/drive-type-icon.tsx";
import { Favicon } from "../../components/icon/favicon.tsx";
import { ServiceIcon } from "../../components/icon/service-icon.tsx";
import { TabIconView } from "../../components/icon/tab-icon-view.tsx";
import { gallery } from "../gallery-state.ts";
import { type GallerySection, Sample } from "../section.tsx";

const kinds = ["user", "space", "app"] as const;

/**
 * The "as const" keeps "square" as a literal type instead of a plain string. The same face is used
 * for avatars, the bare face and the agent's tab icon, so they can be compared.
 */
const pinkFace = { shape: "square", faceColor: "#c2418a", eyeColor: "#fff1a8" } as const;

/**
 * Whole names come first, since some files are told by their name and not their ending. The long
 * string is then split at its spaces, and "js" becomes "a.js"; a new ending needs just one more
 * word in it. Names are used as keys and as tooltips, so each may be listed once.
 */
const fileNames = [
  "Dockerfile",
  "package.json",
  ".npmrc",
  ".gitignore",
  ".env",
  "Makefile",
  "CMakeLists.txt",
  "LICENSE",
  ..."js jsx ts tsx vue svelte astro py go rs rb php java kt swift dart lua c cpp cs ex html css less scss json yaml toml xml graphql md pdf docx xlsx pptx txt png svg mp4 mp3 ttf zip sql prisma tf sh lock pem ini gradle unknown"
    .split(" ")
    .map((extension) => `a.${extension}`),
  "SKILL.md",
];

/**
 * Streaming, unread, and neither of them; the case of both at once is not shown. Both thread icon
 * kinds are made from this list, which gives six tab icons.
 */
const threadStates = [
  { isStreaming: true, isUnread: false },
  { isStreaming: false, isUnread: true },
  { isStreaming: false, isUnread: false },
];

/**
 * The icons have no id, so their JSON text is used as the key further down. Two equal entries
 * would clash, which is why the three file icons must differ in isSkill or iconName. The static
 * icons come from the shared list, and a new one there shows up here by itself.
 */
const tabIcons: TabIcon[] = [
  { kind: "spinner" },
  { kind: "brand" },
  { kind: "favicon", url: "http://localhost/none" },
  ...threadStates.map((state) => ({ kind: "thread-dot", ...state }) as const),
  ...threadStates.map((state) => ({ kind: "thread-chat", ...state }) as const),
  { kind: "file", isSkill: true, color: "blue" },
  { kind: "file", isSkill: false, color: "blue" },
  { kind: "file", isSkill: false, color: "blue", iconName: "pdf" },
  ...staticTabIcons.map((icon) => ({ kind: "static", icon }) as const),
];

const Pictures = observer(function Pictures() {
  // Read during the render of an observer, so that a change to an observable name draws the
  // pictures again.
  const { name } = gallery;
  // Kept out of tabIcons because these two carry the name. Their keys contain it as well, so a new
  // name mounts them afresh instead of updating them; the other tab icons keep their keys and stay
  // mounted.
  const namedTabIcons: TabIcon[] = [
    { kind: "app", appId: name, appName: name, iconUrl: null },
    { kind: "agent", name, avatarUrl: null, avatarConfig: pinkFace },
  ];
  // Within a sample, the variants mostly change one prop against the first, such as size, shape or
  // picture address, and some leave props out to show the defaults. An empty label is passed to
  // one LetterTile to show a tile without a letter to take. Of the five folders, isOpen is true
  // for "blue" alone, so one is drawn open and four closed. Bare icons are wrapped in a span with
  // a title, because the icon itself does not tell which file or chip it stands for.
  return (
    <>
      <Sample name="Avatar">
        <Avatar name={name} size={40} follow />
        <Avatar name={name} size={40} avatarConfig={pinkFace} />
        <Avatar name={name} size={40} avatarUrl="/favicon.svg" />
        <Avatar name={name} size={40} avatarUrl="/missing.png" />
        <Avatar name={name} />
      </Sample>
      <Sample name="AgentFace">
        <AgentFace size={96} follow />
        <AgentFace size={96} config={pinkFace} />
        <AgentFace />
      </Sample>
      <Sample name="LetterTile">
        {kinds.map((kind) => (
          <LetterTile key={kind} seed={name} kind={kind} label={name} />
        ))}
        <LetterTile seed={name} kind="user" label={name} round />
        <LetterTile seed={name} kind="user" label={name} size={20} />
        <LetterTile seed={name} kind="space" label={name} src="/favicon.svg" />
        <LetterTile seed={name} kind="space" label="" />
      </Sample>
      <Sample name="AppLetterTile">
        {[14, 17, 24, 40].map((size) => (
          <AppLetterTile key={size} appId={name} appName={name} size={size} />
        ))}
        <AppLetterTile size={40} />
      </Sample>
      <Sample name="AppIcon">
        <AppIcon appId={name} appName={name} size={24} iconUrl="/favicon.svg" />
        <AppIcon appId={name} appName={name} size={24} iconUrl={`${location.origin}/favicon.svg`} />
        <AppIcon appId={name} appName={name} size={24} iconUrl={`${location.origin}/missing.png`} />
        <AppIcon appId={name} appName={name} size={24} />
      </Sample>
      <Sample name="Favicon">
        <Favicon url={location.href} faviconUrl={`${location.origin}/favicon.svg`} />
        <Favicon url="about:blank" />
      </Sample>
      <Sample name="DriveTypeIcon">
        {(["brain", "file", "git-branch", "pencil", "wrench"] as const).map((kind) => (
          <DriveTypeIcon key={kind} icon={{ kind }} />
        ))}
        {(["default", "blue", "cyan", "purple", "white"] as const).map((color) => (
          <DriveTypeIcon
            key={color}
            icon={{ kind: "folder", color, isOpen: color === "blue", weight: "fill" }}
          />
        ))}
      </Sample>
      <Sample name="DriveItemIcon">
        {fileNames.map((fileName) => (
          <span key={fileName} title={fileName}>
            <DriveItemIcon item={{ name: fileName }} />
          </span>
        ))}
        <DriveItemIcon item={{ type: "app", appId: name, appName: name }} />
      </Sample>
      <Sample name="TabIconView">
        {[...tabIcons, ...namedTabIcons].map((icon) => (
          <TabIconView
            key={JSON.stringify(icon)}
            icon={icon}
            onActivate={() => gallery.writeLine("tab icon: sound")}
          />
        ))}
      </Sample>
      <Sample name="ServiceIcon">
        {["string", "login", "oauth", "custom"].map((type) => (
          <ServiceIcon key={type} type={type} />
        ))}
        <ServiceIcon type="login" service="database" />
        <ServiceIcon type="oauth" service="github" />
      </Sample>
      <Sample name="ChipIcon">
        {chipIconNames.map((icon) => (
          <span key={icon} title={icon}>
            <ChipIcon name={icon} size={16} />
          </span>
        ))}
      </Sample>
    </>
  );
});

export const section: GallerySection = { title: "Pictures", Content: Pictures };
