import * as z from "zod/mini";
import { permissionSchema } from "./choices.ts";
import { record } from "./record.ts";

/** What agents do, told apart by the leave that it needs. */
export const deedKindSchema = z.enum([
  "read",
  /** Outside the chat's folders, as in the next ones. */
  "readElsewhere",
  "change",
  "changeElsewhere",
  /** A file that other programs obey, such as git's hooks, a shell's profile or what starts at sign-in. */
  "changeStarter",
  /** A command that a sandbox keeps from doing more than the chat may. */
  "runSandboxed",
  /** A command with all the user's rights that only looks at things. */
  "runReading",
  /** Any other with all the user's rights, or one that needs the network. */
  "run",
  /** One with which git would start programs that the folder brings. */
  "runBrought",
  /** An address that the user, a search or a page has told. */
  "openTold",
  /** An address that the agent made up. It can carry data away. */
  "openMadeUp",
  /** The program's own tools: those that look something up or show it, make something, or act for the user. */
  "toolLook",
  "toolMake",
  "toolAct",
  "writeToChat",
  /** A tool server of the user's. */
  "useServer",
]);
export type DeedKind = z.infer<typeof deedKindSchema>;

/** A message for another chat, and what that chat may do without asking. */
export const peerOrderSchema = record({
  message: z.string(),
  permission: permissionSchema,
});
export type PeerOrder = z.infer<typeof peerOrderSchema>;
