/*
 * Shows a live screen, a log page and a skills page, the last two fed by sample stores in memory.
 * The stores carry MobX observables, which their methods change; the components create them once
 * in their state, so that they survive later renders. Creating or opening a skill and the events
 * of the screen leave a line in the gallery instead of changing the data.
 */
import { action, observable, observableRef } from "mobx";
import { useState } from "react";
import styled from "styled-components";
import { Button } from "../../components/button/button.tsx";
import { TextInput } from "../../components/field/text-input.ts";
import { SegmentedControl } from "../../components/form/segmented-control.tsx";
import { LiveSurface } from "../../components/live-surface/live-surface.tsx";
import { type AppLogs, LogPage } from "../../tabs/app-logs/app-logs-tab-view.tsx";
import { type ListedSkills, SkillsPage } from "../../tabs/skills/skills-tab-view.tsx";
import { gallery } from "../gallery-state.ts";
import { type GallerySection, Sample } from "../section.tsx";

const Frame = styled.div`
  display: flex;
  flex-direction: column;
  width: 100%;
  height: 360px;
  overflow: hidden;
  border: 1px solid var(--border-strong);
  border-radius: 10px;
`;

/** A log keeps so many lines. */
const lineLimit = 300;

class SampleLogs implements AppLogs {
  readonly title = "Timetables · server";
  /**
   * Fixed, so that the stamps don't depend on when the gallery is opened. Month 2 is March, since
   * months count from 0.
   */
  readonly startedAt = new Date(2026, 2, 5, 9, 41, 7).getTime();
  @observable accessor follow = true;
  readonly failure = null;
  @observable accessor connected = true;
  @observable accessor streamEnded = false;
  @observable accessor runStatus: string | null = null;
  /**
   * Tracked by reference: a change has to assign a new array, since a push into the old one would
   * go unnoticed.
   */
  @observableRef accessor displayLines: AppLogs["displayLines"] = [];
  /**
   * Counts the lines ever written, including those dropped since, so that no number comes twice.
   */
  private written = 0;

  @action write(count: number) {
    const lines = Array.from({ length: count }, () => {
      const number = ++this.written;
      return {
        number,
        stream: number % 7 ? ("stdout" as const) : ("stderr" as const),
        timestamp: this.startedAt + number * 900,
        message: number % 7 ? `GET /trains/${number} 200` : `Error: no train ${number}`,
        hasFindMatch: number % 10 === 3,
        activeFindMatch: false,
      };
    });
    // Keeps the newest 300. One line and then 300 more leave the numbers 2 to 301.
    this.displayLines = [...this.displayLines, ...lines].slice(-lineLimit);
  }

  @action show(state: Partial<Pick<AppLogs, "follow" | "streamEnded" | "runStatus">>) {
    // Each call first sets follow and connected to false, then lets the given state overrule that.
    // Fields that are not named keep their values, so a failed run shown after the end of the
    // stream still has streamEnded true.
    Object.assign(this, { follow: false, connected: false }, state);
  }
}

function Logs() {
  const [log] = useState(() => new SampleLogs());
  return (
    <Sample name="LogPage">
      <Button onClick={() => log.write(1)}>Write a line</Button>
      <Button onClick={() => log.write(lineLimit)}>Write {lineLimit} lines</Button>
      <Button onClick={() => log.show({ follow: true, streamEnded: true })}>End the stream</Button>
      <Button onClick={() => log.show({ runStatus: "error" })}>Show a failed run</Button>
      <Frame>
        <LogPage log={log} />
      </Frame>
    </Sample>
  );
}

class SampleSkills implements ListedSkills {
  readonly isRead = true;
  @observable accessor search = "";
  @observableRef accessor allSkills: ListedSkills["allSkills"] = [
    {
      id: "trains",
      name: "Book trains",
      description:
        "Finds connections, compares their prices and books the seat that you like best.",
      alwaysActive: true,
    },
    { id: "letters", name: "Write letters", description: "In your own tone.", alwaysActive: true },
    { id: "untitled", name: "Untitled", description: "", alwaysActive: true },
  ];

  /**
   * Computed anew from the search and the list, so an observing page follows both. The line break
   * keeps a search from matching across the end of the name: "trains finds" does not match the
   * first skill.
   */
  get filteredSkills() {
    const text = this.search.toLowerCase();
    return this.allSkills.filter((skill) =>
      `${skill.name}\n${skill.description}`.toLowerCase().includes(text),
    );
  }

  @action setSearch(text: string) {
    this.search = text;
  }

  async createSkill() {
    gallery.writeLine("new skill");
  }

  async openSkill({ name }: { name: string }) {
    gallery.writeLine(`open skill: ${name}`);
  }

  /**
   * Nothing is awaited, so the whole change happens within the action.
   */
  @action async deleteSkill(id: string) {
    this.allSkills = this.allSkills.filter((skill) => skill.id !== id);
  }

  /**
   * The list is there from the start, so there is nothing to load here, nor to release in close.
   */
  init() {}

  close() {}
}

// It begins in the background, since the page takes the keyboard.
const places = [
  { id: "background", label: "In the background" },
  { id: "active", label: "Active" },
] as const;

function Skills() {
  const [skills] = useState(() => new SampleSkills());
  const [place, setPlace] = useState<(typeof places)[number]["id"]>("background");
  return (
    <Sample name="SkillsPage">
      <SegmentedControl options={places} value={place} onChange={setPlace} />
      <Frame>
        <SkillsPage skills={skills} isActive={place === "active"} />
      </Frame>
    </Sample>
  );
}

const protocols = [
  { id: "none", label: "None" },
  { id: "native", label: "Frames" },
  { id: "vnc", label: "VNC" },
] as const;

function Screens() {
  const [url, setUrl] = useState("wss://screen.test/");
  const [protocol, setProtocol] = useState<(typeof protocols)[number]["id"]>("none");
  // No surface is mounted until a protocol is picked, and going back to None unmounts it.
  return (
    <Sample name="LiveSurface">
      <TextInput
        aria-label="Stream"
        value={url}
        onChange={({ target }) => setUrl(target.value)}
        style={{ width: 400 }}
      />
      <SegmentedControl options={protocols} value={protocol} onChange={setProtocol} />
      {protocol !== "none" && (
        <Frame>
          <LiveSurface
            {...{ url, protocol }}
            title="Screen"
            readonly={false}
            onLoad={() => gallery.writeLine("screen: shown")}
            onError={(reason) => gallery.writeLine(`screen: ${reason}`)}
          />
        </Frame>
      )}
    </Sample>
  );
}

function Content() {
  return (
    <>
      <Screens />
      <Logs />
      <Skills />
    </>
  );
}

export const section: GallerySection = { title: "Tabs", Content };
