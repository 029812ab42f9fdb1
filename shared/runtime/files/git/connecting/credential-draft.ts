import { action, computed, observable } from "mobx";

/** A token or a key as the user types it. It lives in memory alone. */
export class CredentialDraft {
  /** Shown although there are others to choose from. */
  @observable accessor visible = false;
  @observable accessor name = "";
  @observable accessor secret = "";
  /** Of a token. Only some hosts ask for it. */
  @observable accessor username = "";

  @computed get isComplete(): boolean {
    return Boolean(this.name.trim() && this.secret.trim());
  }

  @action setVisible(visible: boolean) {
    this.visible = visible;
  }

  @action setName(name: string) {
    this.name = name;
  }

  @action setSecret(secret: string) {
    this.secret = secret;
  }

  @action setUsername(username: string) {
    this.username = username;
  }

  @action reset() {
    this.visible = false;
    this.name = "";
    this.secret = "";
    this.username = "";
  }
}
