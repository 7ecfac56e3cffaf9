/** Where our scripts run in pages of the web, whose own scripts see nothing of them. */
export const isolatedWorld = 947;

/** Resolves when there is something to see of a page that builds itself by scripts. */
export const firstPaint = `new Promise((resolve) => {
  const shown = () => document.body?.childElementCount > 0;
  if (document.readyState !== "loading" || shown()) return resolve();
  const done = () => { observer.disconnect(); requestAnimationFrame(() => resolve()); };
  const observer = new MutationObserver(() => shown() && done());
  observer.observe(document, { childList: true, subtree: true });
  document.addEventListener("DOMContentLoaded", done, { once: true });
  setTimeout(resolve, 2500);
})`;

export const pauseMedia = `for (const media of document.querySelectorAll("video, audio")) {
  if (!media.paused) media.pause();
}`;

const thumb = "--zundra-browser-scrollbar-thumb";

/** Pages get the quiet scroll bars of the program. Those that hide theirs go on hiding them. */
export const browserScrollbars = `
html, body { scrollbar-color: auto !important; }
* { ${thumb}: transparent !important; }
*:hover { ${thumb}: light-dark(rgb(0 0 0 / 15%), rgb(255 255 255 / 16%)) !important; }
::-webkit-scrollbar {
  width: 8px !important; height: 8px !important; background: transparent !important;
  border: 0 !important; box-shadow: none !important;
}
::-webkit-scrollbar-track, ::-webkit-scrollbar-track-piece, ::-webkit-scrollbar-corner {
  background: transparent !important; border: 0 !important; box-shadow: none !important;
}
::-webkit-scrollbar-track:vertical { margin-block: 10px 16px !important; }
::-webkit-scrollbar-track:horizontal { margin-inline: 10px !important; }
::-webkit-scrollbar-button { display: none !important; }
::-webkit-scrollbar-thumb {
  min-width: 32px !important; min-height: 32px !important;
  background: var(${thumb}) content-box !important; border: 2px solid transparent !important;
  border-radius: 999px !important; box-shadow: none !important;
}
::-webkit-scrollbar-thumb:hover, ::-webkit-scrollbar-thumb:active {
  background-color: light-dark(rgb(0 0 0 / 26%), rgb(255 255 255 / 28%)) !important;
}`;
