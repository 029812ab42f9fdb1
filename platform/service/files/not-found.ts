/** Clients read these two texts: a missing file can be written, one in a container of others can't. */
export const fileNotFound = "file_not_found";
export const containerNotFound = "container_not_found";
