import { computed } from "mobx";
import {
  type Frontmatter,
  parseFrontmatter,
  withBody,
  withFrontmatterField,
} from "../../../../sync/frontmatter.ts";
import type { FileContent } from "../file-content.ts";

/** An open skill in its parts. Each is read out of the text of its file, and written back there. */
export class SkillFile {
  constructor(private readonly content: FileContent) {}

  @computed get frontmatter(): Frontmatter {
    return parseFrontmatter(this.content.text);
  }

  get skillName(): string {
    return this.fieldValue("name");
  }

  get skillDescription(): string {
    return this.fieldValue("description");
  }

  get skillIsAlwaysActive(): boolean {
    return this.fieldValue("alwaysActive").trim().toLowerCase() === "true";
  }

  /** Of a front matter that is only partly understood no line is touched; it is edited with the body. */
  get hasEditableFields(): boolean {
    return !this.frontmatter.hasFrontmatter || this.frontmatter.isSupported;
  }

  get skillBody(): string {
    return this.hasEditableFields ? this.frontmatter.body : this.content.text;
  }

  updateSkillField(key: "name" | "description" | "alwaysActive", value: string) {
    if (!this.hasEditableFields) return;
    this.content.setText(withFrontmatterField(this.content.text, key, value));
  }

  updateSkillBody(body: string) {
    const { text } = this.content;
    const isApart = this.frontmatter.hasFrontmatter && this.hasEditableFields;
    this.content.setText(isApart ? withBody(text, body) : body);
  }

  private fieldValue(key: string): string {
    return this.frontmatter.fields.find((field) => field.key === key)?.value ?? "";
  }
}
