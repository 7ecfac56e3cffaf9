/** The engine's words for an added and a removed line of a change; any other line is context. */
export const LINE_ACTION_INSERT = "LINE_ACTION_INSERT";
export const LINE_ACTION_DELETE = "LINE_ACTION_DELETE";
