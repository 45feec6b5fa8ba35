// Where outside processes find the program's own files: beside the packed archive, not in it.

/** The unpacked twin of a path inside the packed application; any other path stays as it is. */
export const tpath = (path: string): string => path.replace(/app\.asar(?=[\\/])/, '$&.unpacked');
