import amazon from "../../assets/brands/color/amazon.svg";
import apple from "../../assets/brands/color/apple.svg";
import bilibili from "../../assets/brands/color/bilibili.svg";
import discord from "../../assets/brands/color/discord.svg";
import dropbox from "../../assets/brands/color/dropbox.svg";
import facebook from "../../assets/brands/color/facebook.svg";
import figma from "../../assets/brands/color/figma.svg";
import github from "../../assets/brands/color/github.svg";
import google from "../../assets/brands/color/google.svg";
import instagram from "../../assets/brands/color/instagram.svg";
import linkedin from "../../assets/brands/color/linkedin.svg";
import meta from "../../assets/brands/color/meta.svg";
import microsoft from "../../assets/brands/color/microsoft.svg";
import notion from "../../assets/brands/color/notion.svg";
import pinterest from "../../assets/brands/color/pinterest.svg";
import reddit from "../../assets/brands/color/reddit.svg";
import slack from "../../assets/brands/color/slack.svg";
import spotify from "../../assets/brands/color/spotify.svg";
import tiktok from "../../assets/brands/color/tiktok.svg";
import twitch from "../../assets/brands/color/twitch.svg";
import weibo from "../../assets/brands/color/weibo.svg";
import x from "../../assets/brands/color/x.svg";

/** The signs of sites where people have accounts, under the ids of their platforms: glyphs of simple-icons 9 (CC0). */
export const brandMarks: Readonly<Record<string, string>> = {
  google,
  microsoft,
  apple,
  github,
  x,
  meta,
  facebook,
  instagram,
  linkedin,
  notion,
  slack,
  discord,
  amazon,
  reddit,
  tiktok,
  spotify,
  pinterest,
  dropbox,
  figma,
  twitch,
  bilibili,
  weibo,
};
