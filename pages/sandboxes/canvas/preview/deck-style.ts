/** The look of the player. Its rules for the body and the slides win over those of the deck. */
export const deckStyle = `
html:has(> .zundra-deck-body), .zundra-deck-body {
  width: 100% !important; height: 100% !important; margin: 0 !important; padding: 0 !important;
  overflow: hidden !important;
}
#zundra-deck-root {
  --zundra-deck-bg: #eef1f6;
  position: fixed; inset: 0; z-index: 9999; background: var(--zundra-deck-bg);
  font-family: system-ui, "PingFang SC", "Hiragino Sans GB", "Microsoft YaHei UI", sans-serif;
}
[data-theme="dark"] #zundra-deck-root { --zundra-deck-bg: #242936; }
#zundra-deck-stage { position: absolute; inset: 0; display: grid; grid-template: 100% / 100%; place-items: center; padding: 18px 18px 66px; box-sizing: border-box; overflow: hidden; }
#zundra-deck-viewport {
  position: relative; flex: none; width: 1280px; height: 720px; border-radius: 12px; overflow: hidden;
  background: #fff; box-shadow: 0 0 0 1px rgb(0 0 0 / 8%), 0 8px 32px rgb(0 0 0 / 16%);
}
.zundra-deck-slide {
  position: absolute !important; inset: 0 auto auto 0 !important; display: none !important;
  box-sizing: border-box !important; width: 1280px !important; height: 720px !important;
  min-height: 0 !important; max-width: none !important; margin: 0 !important; overflow: hidden !important;
}
.zundra-deck-slide.is-active, .is-grid .zundra-deck-slide { display: revert !important; }
.zundra-deck-slide.is-active { animation: zundra-deck-appear 0.18s; }
@keyframes zundra-deck-appear { from { opacity: 0; } }
#zundra-deck-grid { display: none; }
.is-grid > #zundra-deck-stage { display: block; padding: 24px 24px 82px; overflow: hidden auto; }
.is-grid #zundra-deck-viewport { display: none; }
.is-grid #zundra-deck-grid {
  display: grid; grid-template-columns: repeat(auto-fill, minmax(min(260px, 100%), 1fr)); gap: 18px;
  max-width: 1240px; margin: 0 auto;
}
.zundra-deck-thumb { padding: 0; border: 0; border-radius: 10px; text-align: start; color: inherit; background: none; cursor: pointer; }
.zundra-deck-thumb-frame {
  position: relative; aspect-ratio: 16 / 9; border-radius: 8px; overflow: hidden; background: #fff;
  box-shadow: 0 0 0 1px rgb(0 0 0 / 12%);
}
.zundra-deck-thumb.is-active > .zundra-deck-thumb-frame { box-shadow: 0 0 0 3px #3c69d6; }
.zundra-deck-thumb-scale { position: absolute; inset: 0 auto auto 0; width: 1280px; height: 720px; transform-origin: 0 0; pointer-events: none; }
.zundra-deck-thumb-meta { display: flex; gap: 8px; padding: 6px 2px; font-size: 12px; }
.zundra-deck-thumb-num { opacity: 0.65; font-variant-numeric: tabular-nums; }
.zundra-deck-thumb-label, .zundra-deck-counter { overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
#zundra-deck-controls {
  position: absolute; inset-block-end: 14px; inset-inline-start: 50%; z-index: 10002; display: flex;
  align-items: center; gap: 4px; max-width: calc(100% - 24px); box-sizing: border-box; padding: 4px;
  border-radius: 999px; font-size: 12px; color: #fff; background: rgb(32 34 37 / 88%); transform: translateX(-50%);
}
:dir(rtl) > #zundra-deck-controls { transform: translateX(50%); }
.zundra-deck-btn { display: grid; place-items: center; flex: none; width: 32px; height: 32px; padding: 0; border: 0; border-radius: 50%; color: inherit; background: none; cursor: pointer; }
.zundra-deck-btn:hover:not(:disabled), .zundra-deck-btn.is-active { background: rgb(255 255 255 / 18%); }
.zundra-deck-btn:disabled { opacity: 0.4; cursor: default; }
:is(.zundra-deck-btn, .zundra-deck-thumb):focus-visible { outline: 2px solid #9dbcff; outline-offset: 1px; }
.zundra-deck-btn > svg { width: 16px; height: 16px; fill: none; stroke: currentColor; stroke-width: 2; stroke-linecap: round; stroke-linejoin: round; }
.zundra-deck-counter { max-width: 240px; padding-inline: 4px; font-variant-numeric: tabular-nums; }
.zundra-deck-sep { flex: none; width: 1px; height: 16px; margin-inline: 4px; background: rgb(255 255 255 / 28%); }
@media (prefers-reduced-motion: reduce) { .zundra-deck-slide.is-active { animation: none; } }
`;

export const deckIcons = {
  previous: "m15 6-6 6 6 6",
  next: "m9 6 6 6-6 6",
  grid: "M4 4h6v6H4zM14 4h6v6h-6zM4 14h6v6H4zM14 14h6v6h-6z",
  fullscreen: "M4 9V4h5M15 4h5v5M20 15v5h-5M9 20H4v-5",
};
