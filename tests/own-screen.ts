/** Test files run side by side: each worker has a screen, a clipboard and a focus of its own. */
const screens = process.env.ZUNDRA_TEST_SCREENS?.split(" ") ?? [];
const worker = Number(process.env.VITEST_POOL_ID ?? 1) - 1;
if (screens.length > 0) process.env.DISPLAY = screens[worker % screens.length];
