/** For the stage, and for whoever knows earlier that it will show a file. */
export const loadFileStage = () => import("./file/FileStage");
