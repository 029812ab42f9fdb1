import { EmptyModule } from "../runtime-module.ts";

export class UrlIntakePlaceholder extends EmptyModule {
  captureLaunchUrl(_url: string) {}
}
