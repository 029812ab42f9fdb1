import { action, observable } from "mobx";

/** Stands for the composer's input model where a store needs a plain text box. */
export class TextInputPlaceholder {
  @observable accessor text = "";

  @action setText(text: string) {
    this.text = text;
  }
}
