/** A folder has `children`, a film `seconds`; anything else is a document. */
export interface SampleNode {
  name: string;
  children?: SampleNode[];
  seconds?: number;
  /** The file ends in the middle, so that no preparation of it succeeds. */
  isDamaged?: boolean;
}

/** The project that shows what somebody puts into the provider's folder. */
export const OWN_FILES = "Your files";

export interface SampleComment {
  /** Seconds; absent for a comment on the whole file. */
  at?: number;
  author: string;
  text: string;
  hasFrame?: boolean;
}

/** What reviewers have said already, by the file's name. */
export const SAMPLE_COMMENTS: Record<string, SampleComment[] | undefined> = {
  "Harbour at dawn.mp4": [
    { author: "Jonas Berg", text: "The colour of this one is right. Keep it." },
    {
      at: 4.2,
      author: "Maya Lind",
      text: "Hold on the boats a little longer before the cut.",
      hasFrame: true,
    },
    { at: 12.48, author: "Jonas Berg", text: "The horizon drifts here." },
    { at: 21, author: "Maya Lind", text: "Is this the take with the wind noise?", hasFrame: true },
  ],
};

const takes = Array.from({ length: 56 }, (_, index) => ({
  name: `Take ${String(index + 1).padStart(2, "0")}.mov`,
  seconds: 12,
}));

/** Accounts, their workspaces, their projects, and from there folders and files. */
export const SAMPLE_TREE: SampleNode[] = [
  {
    name: "Northlight Pictures",
    children: [
      {
        name: "Features",
        children: [
          {
            name: "The Long Tide",
            children: [
              { name: "Trailers", children: [{ name: "Teaser.mp4", seconds: 20 }] },
              { name: "Archive", children: [] },
              { name: "Damaged take.mov", seconds: 12, isDamaged: true },
              { name: "Harbour at dawn.mp4", seconds: 30 },
              { name: "Notes for the cut.pdf" },
              { name: "Opening titles.mov", seconds: 20 },
              { name: "Storm sequence.MXF", seconds: 20 },
              { name: "The crossing.mp4", seconds: 60 },
              {
                name: "Dailies",
                children: [
                  { name: "Camera report.pdf" },
                  ...takes,
                  { name: "Wrap at the lighthouse.mp4", seconds: 12 },
                ],
              },
            ],
          },
          { name: OWN_FILES, children: [] },
        ],
      },
      { name: "Commercials", children: [{ name: "Winter campaign", children: [] }] },
    ],
  },
  { name: "Freelance", children: [] },
];
