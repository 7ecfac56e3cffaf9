import { fileURLToPath } from "node:url";
import { build, type InlineConfig, mergeConfig } from "vite";

/** Builds the sign-in pages into `folder`; `client` may stand in for the identity platform's client. */
export async function buildSignInPages(folder: string, client?: string): Promise<void> {
  const script = "../../scripts/vite-configs.mjs";
  const { builds } = (await import(script)) as {
    builds: Record<string, { config: () => InlineConfig }>;
  };
  const standIn = {
    name: "identity-client-double",
    enforce: "pre" as const,
    resolveId: (source: string) =>
      client && source.endsWith("/identity-client.ts")
        ? fileURLToPath(new URL(`../../${client}`, import.meta.url))
        : null,
  };
  await build(
    mergeConfig(builds["sign-in"]?.config() ?? {}, {
      plugins: [standIn],
      build: { outDir: folder, sourcemap: false },
    }),
  );
}
