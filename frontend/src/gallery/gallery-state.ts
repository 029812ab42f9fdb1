import { action, observable } from "mobx";

/** What all samples of the gallery share. */
class GalleryState {
  /** Feeds every avatar, tile and letter. */
  @observable accessor name = "Ada Lovelace";
  readonly log = observable.array<string>([], { deep: false });

  @action setName(name: string) {
    this.name = name;
  }

  /** Tells what a control answered, for example "menu select: Rename". */
  @action writeLine(line: string) {
    this.log.push(line);
  }
}

export const gallery = new GalleryState();
