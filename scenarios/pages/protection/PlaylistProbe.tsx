import { useState } from "react";
import { ensurePlaybackCookie, setActivePlaybackScope } from "../../../web/api/playbackAuth";
import { Button } from "../../../web/ui/Button";

const query = new URLSearchParams(window.location.search);
const playlist = query.get("playlist") ?? "";
const assetId = query.get("asset") ?? "";

/** Loads a playlist as a player does: with the page's cookies and nothing else. */
export function PlaylistProbe() {
  const [answer, setAnswer] = useState("not asked");
  const load = async () => setAnswer(String((await fetch(playlist, { cache: "no-store" })).status));
  const askForAccess = async () => {
    setActivePlaybackScope({ kind: "preview", damType: "local", assetId });
    await ensurePlaybackCookie();
    await load();
  };
  return (
    <section className="mx-auto flex max-w-lg items-center gap-3 p-6">
      <Button size="sm" onClick={() => void load()}>
        Load playlist
      </Button>
      <Button size="sm" onClick={() => void askForAccess()}>
        Ask for access
      </Button>
      <output>Playlist: {answer}</output>
    </section>
  );
}
