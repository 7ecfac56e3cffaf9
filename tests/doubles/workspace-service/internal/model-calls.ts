import * as z from "zod/mini";
import { Refusal } from "../transport/refusal.ts";
import { PassedOn } from "../transport/passed-on.ts";
import { route } from "../transport/route.ts";

const call = z.discriminatedUnion("operation", [
  z.strictObject({
    operation: z.literal("model"),
    input: z.strictObject({
      path: z.string().check(z.regex(/^\/(?!.*[?&]key=)/)),
      method: z.string(),
      body: z.string(),
    }),
  }),
  z.strictObject({
    operation: z.literal("tool"),
    id: z.union([z.string(), z.number()]),
    name: z.string(),
    arguments: z.record(z.string(), z.unknown()),
  }),
]);

/** A device that works on a turn has its model and the cloud's tools through here. */
export const modelRoutes = [
  route(
    "POST /internal/desktop/turn",
    { body: call, grant: "desktop/turn", limit: 30, unpackedLimit: 90 },
    async ({ account, body }) => {
      if (body.operation === "tool") return account.cloudTool(body.name, body.arguments);
      const { gemini } = account.world;
      if (!gemini) throw new Refusal(503, "model_unavailable");
      const { path, method, body: content } = body.input;
      const answer = await fetch(gemini.url + path, {
        method,
        headers: { "Content-Type": "application/json", "x-goog-api-key": gemini.key },
        ...(content && { body: Buffer.from(content, "base64") }),
      });
      return new PassedOn(answer);
    },
  ),
];
