const skipControls = [
  ".ytp-skip-ad-button",
  ".ytp-ad-skip-button",
  ".ytp-ad-skip-button-modern",
  ".ytp-ad-skip-button-slot button",
  '[id^="skip-button"] button',
  ".ytp-ad-overlay-close-button",
];

/**
 * Leads YouTube's player past its advertisements. It runs where the page's scripts see nothing of it, and once
 * for each document, however often it is put in.
 */
export const youtubeSkipper = `(() => {
  if (window.__zundraYtSkipperActive) return;
  window.__zundraYtSkipperActive = true;
  let before;
  let poll;
  const attempt = (change) => { try { change(); } catch {} };
  const check = () => {
    const player = document.getElementById("movie_player");
    if (!player) return;
    const video = player.querySelector("video");
    if (player.classList.contains("ad-showing") || player.classList.contains("ad-interrupting")) {
      if (video) {
        before ??= { muted: video.muted, rate: video.playbackRate || 1 };
        video.muted = true;
        attempt(() => { video.playbackRate = 16; });
        const { duration, currentTime } = video;
        if (Number.isFinite(duration) && duration > 0.5 && currentTime < duration - 0.15) {
          attempt(() => { video.currentTime = duration; });
        }
      }
      attempt(() => {
        for (const control of player.querySelectorAll(${JSON.stringify(skipControls.join(", "))})) control.click();
      });
      poll ??= setInterval(check, 100);
      return;
    }
    clearInterval(poll);
    poll = undefined;
    if (before && video) {
      video.muted = before.muted;
      attempt(() => { video.playbackRate = before.rate; });
    }
    before = undefined;
  };
  const attach = () => {
    check();
    new MutationObserver(check).observe(document.documentElement, {
      subtree: true, childList: true, attributes: true, attributeFilter: ["class", "src", "style"] });
    for (const event of ["loadedmetadata", "durationchange", "timeupdate", "play"]) {
      document.addEventListener(event, check, true);
    }
  };
  if (document.documentElement) attach();
  else document.addEventListener("DOMContentLoaded", attach, { once: true });
})()`;
