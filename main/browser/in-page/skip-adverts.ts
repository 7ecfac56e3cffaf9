/**
 * Leads YouTube's player past its advertisements. It runs in a world of its own, where the page's scripts see
 * nothing of it, and once for each document, however often it is put in.
 */
const skipControls = [
  ".ytp-skip-ad-button",
  ".ytp-ad-skip-button",
  ".ytp-ad-skip-button-modern",
  ".ytp-ad-skip-button-slot button",
  '[id^="skip-button"] button',
  ".ytp-ad-overlay-close-button",
].join(", ");

/** What the user had set, while an advertisement plays. */
let before: { muted: boolean; rate: number } | undefined;
let poll: number | undefined;

function attempt(change: () => void): void {
  try {
    change();
  } catch {
    // The player refuses; the next check tries again.
  }
}

function skip(player: HTMLElement, video: HTMLVideoElement | null): void {
  if (video) {
    before ??= { muted: video.muted, rate: video.playbackRate || 1 };
    video.muted = true;
    attempt(() => (video.playbackRate = 16));
    const { duration, currentTime } = video;
    if (Number.isFinite(duration) && duration > 0.5 && currentTime < duration - 0.15) {
      attempt(() => (video.currentTime = duration));
    }
  }
  for (const control of player.querySelectorAll<HTMLElement>(skipControls)) {
    attempt(() => control.click());
  }
  poll ??= window.setInterval(check, 100);
}

function check(): void {
  const player = document.getElementById("movie_player");
  if (!player) return;
  const video = player.querySelector("video");
  if (/(?:^|\s)ad-(?:showing|interrupting)(?:\s|$)/.test(player.className)) {
    skip(player, video);
    return;
  }
  clearInterval(poll);
  poll = undefined;
  if (before && video) {
    const { muted, rate } = before;
    video.muted = muted;
    attempt(() => (video.playbackRate = rate));
  }
  before = undefined;
}

function attach(): void {
  check();
  new MutationObserver(check).observe(document.documentElement, {
    subtree: true,
    childList: true,
    attributes: true,
    attributeFilter: ["class", "src", "style"],
  });
  for (const event of ["loadedmetadata", "durationchange", "timeupdate", "play"]) {
    document.addEventListener(event, check, true);
  }
}

const marker = "__zundraYtSkipperActive";
if (!(marker in window)) {
  Object.assign(window, { [marker]: true });
  attach();
}
