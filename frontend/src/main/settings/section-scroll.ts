import { reaction } from "mobx";
import type { SettingsNavigation } from "#shared/runtime/control/settings/settings-navigation.ts";
import { Disposers } from "#shared/runtime/ground/stores/disposers.ts";
import { prefersStillness } from "../../components/tokens/motion.ts";
import { runtime } from "../../runtime.ts";

/** Sections above the one that was opened have grown to their height by then. The last begin after a rest. */
const settledAfterMs = 5000;
/** By these the user takes the page in hand. */
const gestures = ["wheel", "pointerdown", "keydown"];

interface Goal {
  id: string;
  behavior: ScrollBehavior;
}

/**
 * Leads the settings to a section, and keeps it in place while others load. When the page rests, or the user
 * moves it, the navigation follows what is in view again.
 */
export class SectionScroll {
  private goal: Goal | null = null;
  private readonly growth = new ResizeObserver(() => this.approach());
  private readonly reactions = new Disposers();
  private settling: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly area: HTMLElement,
    private readonly navigation: SettingsNavigation,
  ) {
    for (const element of [area, ...this.sections]) this.growth.observe(element);
    for (const gesture of gestures) area.addEventListener(gesture, this.release, { passive: true });
    area.addEventListener("scroll", this.onScroll, { passive: true });

    this.reactions.add(
      reaction(
        () => runtime.settings.openSectionId,
        (id) => id && this.open(id),
        { fireImmediately: true },
      ),
      // What was found begins at the top.
      reaction(
        () => navigation.search,
        (search) => search && area.scrollTo({ top: 0 }),
      ),
    );
  }

  close() {
    this.reactions.dispose();
    this.growth.disconnect();
    clearTimeout(this.settling);
  }

  /** Glides there. */
  choose(id: string) {
    const behavior = prefersStillness() ? "instant" : "smooth";
    this.lead({ id: this.navigation.targetOf(id), behavior });
  }

  private open(id: string) {
    const target = this.navigation.targetOf(id);
    if (!this.find(target)) return runtime.settings.forgetSection();
    this.navigation.show(id);
    this.lead({ id: target, behavior: "instant" });
  }

  private get sections(): HTMLElement[] {
    return [...this.area.querySelectorAll<HTMLElement>("[data-section]")];
  }

  private get headHeight(): number {
    return Number.parseFloat(getComputedStyle(this.area).getPropertyValue("--head-height"));
  }

  private find(id: string): HTMLElement | null {
    return this.area.querySelector<HTMLElement>(`[data-section="${CSS.escape(id)}"]`);
  }

  private topOf(section: HTMLElement): number {
    return section.getBoundingClientRect().top - this.area.getBoundingClientRect().top;
  }

  private lead(goal: Goal) {
    this.goal = goal;
    this.approach();
  }

  private approach() {
    if (!this.goal) return this.follow();
    const section = this.find(this.goal.id);
    if (!section) return;
    const top = this.area.scrollTop + this.topOf(section) - this.headHeight;
    this.area.scrollTo({ top, behavior: this.goal.behavior });
    this.settle();
  }

  private readonly onScroll = () => (this.goal ? this.settle() : this.follow());

  private settle() {
    clearTimeout(this.settling);
    this.settling = setTimeout(this.release, settledAfterMs);
  }

  private readonly release = () => {
    if (!this.goal) return;
    this.goal = null;
    clearTimeout(this.settling);
    runtime.settings.forgetSection();
    this.follow();
  };

  /** The section that is read is the first that goes on below the head. One that the search hides has no height. */
  private follow() {
    const { headHeight } = this;
    const section = this.sections.find(
      (section) => this.topOf(section) + section.offsetHeight > headHeight,
    );
    if (section?.dataset.section) this.navigation.follow(section.dataset.section);
  }
}
