import { EmptyModule } from "../runtime-module.ts";

export class CustomizePlaceholder extends EmptyModule {
  readonly isOpen: boolean = false;
}
