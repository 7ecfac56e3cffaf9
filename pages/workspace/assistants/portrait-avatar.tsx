import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { type CSSProperties, useCallback, useState } from "react";
import { portraitPicture, portraitPresets } from "../kit/assistants/portraits.ts";
import { knownProfile, type PortraitProfile, profileAvatarImage } from "./portrait-framing.ts";
import "../kit/assistants/avatars.css";

interface AvatarProps {
  name: string;
  roleKind?: PersonalBot["roleKind"] | undefined;
  /** Address of the picture; without one, the usual portrait of the role. */
  avatar?: string | null | undefined;
  size?: number;
  /** Head and shoulders are put in the middle. */
  visualCenter?: boolean;
  /** The photo is on its way. */
  pending?: boolean;
}

const [chiefs, specialists] = portraitPresets;

/** The large face of an assistant. */
export function AssistantAvatar({
  name,
  roleKind,
  avatar,
  size = 16,
  visualCenter = false,
  pending = false,
}: AvatarProps) {
  const usual = roleKind === "chief-of-staff" ? chiefs : specialists;
  const address = avatar || portraitPicture(usual);
  const { profile, measure, measureShown } = useProfile(address, visualCenter && !pending);
  const picture = {
    width: size,
    height: size,
    draggable: false,
    ...(!pending && { src: address }),
  };
  const room = { "--assistant-avatar-size": `${size}px` };
  if (!visualCenter) {
    const style = room as CSSProperties;
    return <img {...picture} alt={name} className="assistant-avatar" style={style} />;
  }
  const shift = 0.5 - (profile?.centerX ?? 0.5);
  const framing = {
    ...room,
    "--assistant-avatar-optical-x": `${shift * 100}%`,
    "--assistant-avatar-shift-extent": Math.abs(shift),
    "--assistant-avatar-aspect": profile?.aspect ?? 1,
  };
  return (
    <span
      className="assistant-avatar"
      style={framing as CSSProperties}
      data-avatar-centering={pending || !profile ? "pending" : profile.method}
      data-avatar-ready={!pending && profile !== undefined}
    >
      <img
        {...picture}
        alt={name}
        ref={measureShown}
        onLoad={(event) => measure(event.currentTarget)}
      />
    </span>
  );
}

/** Where the figure stands in the picture, as soon as that can be told. */
function useProfile(address: string, isWanted: boolean) {
  const [measured, setMeasured] = useState<{ address: string; profile: PortraitProfile }>();
  const measure = useCallback(
    (image: HTMLImageElement) => {
      // What was loaded may be the picture of before.
      const isShown = image.currentSrc === new URL(address, document.baseURI).href;
      if (!isWanted || !image.naturalWidth || !isShown) return;
      const profile = profileAvatarImage(image);
      setMeasured((before) =>
        before?.address === address && before.profile === profile ? before : { address, profile },
      );
    },
    [address, isWanted],
  );
  const profile = measured?.address === address ? measured.profile : knownProfile(address);
  const measureShown = useCallback(
    (image: HTMLImageElement | null) => {
      if (image?.complete) measure(image);
    },
    [measure],
  );
  return { profile, measure, measureShown };
}
