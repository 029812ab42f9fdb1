const binaryExtensions = new Set(
  [
    "png jpg jpeg gif webp avif bmp ico icns tif tiff heic heif psd",
    "mp3 wav m4a aac flac ogg oga opus aiff wma",
    "mp4 m4v mov webm mkv avi wmv mpg mpeg ogv",
    "woff woff2 ttf otf eot",
    "zip tar gz tgz bz2 xz zst 7z rar jar dmg iso",
    "pdf doc docx xls xlsx ppt pptx odt ods odp",
  ].flatMap((kind) => kind.split(" ")),
);

/** Pictures other than SVG, sound, video, fonts, archives, PDF and office files get no text diff. */
export function isBinaryFilePath(path: string): boolean {
  return binaryExtensions.has(/\.(\w+)$/.exec(path)?.[1]?.toLowerCase() ?? "");
}
