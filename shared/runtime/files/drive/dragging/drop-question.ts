import { observableRef, runInAction } from "mobx";

interface DropOption {
  id: string;
  label: string;
  sublabel: string;
  iconName: string;
}

export interface Question {
  title: string;
  options: readonly DropOption[];
}

/** What the user is asked about a drop. Another question takes the place of one without an answer. */
export class DropQuestion {
  @observableRef accessor asked: Question | null = null;
  private settle = (_optionId: string | null) => {};

  /** The id of the chosen option; null when there is none. */
  ask(question: Question): Promise<string | null> {
    this.answer(null);
    runInAction(() => {
      this.asked = question;
    });
    return new Promise((resolve) => {
      this.settle = resolve;
    });
  }

  answer(optionId: string | null) {
    runInAction(() => {
      this.asked = null;
    });
    this.settle(optionId);
  }
}
