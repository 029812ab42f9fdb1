/** Makes a setting that does not exist an error, not an `any`. */
interface ViteTypeOptions {
  strictImportMetaEnv: unknown;
}

/** The settings of `build.env`. */
interface ImportMetaEnv {
  /** The version in `package.json`. */
  readonly APP_VERSION: string;
  /** Rises with the code. Pages read theirs by `pageBuild`: in their scripts it would give these other names with each commit. */
  readonly BUILD_NUMBER: string;
  readonly API_URL: string;
  readonly SYNC_SERVICE_URL: string;
  readonly APP_ENV: string;
  readonly ANALYTICS_PROJECT_TOKEN: string;
  readonly ANALYTICS_HOST: string;
  readonly STORAGE_BUCKET_NAME: string;
  readonly STORAGE_ENDPOINT: string;
  readonly SUPPORT_WIDGET_APP_ID: string;
  readonly SUPPORT_WIDGET_HOST: string;
  readonly LOCAL_API_HOST: string;
  readonly DEV_API_HOST: string;
  readonly WEB_ORIGIN: string;
  readonly WEBSITE_URL: string;
  readonly DOWNLOAD_URL: string;
  readonly INSTALL_URL: string;
  readonly DOCS_URL: string;
  readonly WEB_SEARCH_ORIGIN: string;
  readonly WEB_SUGGEST_ORIGIN: string;
  readonly FAVICON_ORIGIN: string;
  readonly WEB_STORE_ORIGIN: string;
  readonly WEB_STORE_UPDATE_ORIGIN: string;
  readonly ONE_PASSWORD_HELP_ORIGIN: string;
  readonly ADBLOCK_LISTS: string;
  readonly AMBIENT_OVERLAY_ENABLED: string;
  readonly UPDATE_FEED_URL: string;
  /** Of packaged builds alone. */
  readonly UPDATE_PUBLIC_KEY: string;
  readonly SERVICE_APP_DOMAIN: string;
  readonly GOOGLE_OAUTH_CLIENT_ID: string;
  readonly GOOGLE_ACCOUNTS_URL: string;
}
