"""Single frames of a film: the picture that stands for it, and its last one, from which another film may go on."""
import os
from hashlib import sha256
from pathlib import Path
from urllib.parse import quote

from bridge_media import MediaError, existing_file, make, new_file, probe

# Work folders of this kind are left out where the page lists a conversation's files.
THUMBNAILS = "_vqr_thumbs"
THUMBNAIL_WIDTH = 480


def opened_film(path):
    found = probe(existing_file(path))
    if found["kind"] != "video":
        raise MediaError(f"文件里没有视频画面: {found['path']}")
    return found


def answering_errors(command):
    def answer(args):
        try:
            return command(existing_file(args.get("path")))
        except (MediaError, OSError) as error:
            return {"error": str(error)}

    return answer


@answering_errors
def video_thumbnail(path):
    folder = Path(path).parent / THUMBNAILS
    film = sha256(os.path.normcase(path).encode()).hexdigest()[:16]
    thumbnail = folder / f"{film}_{os.stat(path).st_mtime_ns}.jpg"
    is_cached = thumbnail.is_file()
    if not is_cached:
        # Many films begin in the dark.
        moment = min(0.9, opened_film(path)["duration"] / 2)
        small = ["-vf", f"scale='min({THUMBNAIL_WIDTH},iw)':-2"]
        outdated = list(folder.glob(f"{film}_*.jpg"))
        make_frame(["-ss", str(moment), "-i", path, "-frames:v", "1", *small], thumbnail)
        for picture in outdated:
            picture.unlink(missing_ok=True)
    address = f"localfile://video/?p={quote(thumbnail.as_posix(), safe='')}"
    return {"thumbUrl": address, "thumbPath": str(thumbnail), "cached": is_cached}


@answering_errors
def video_extract_last_frame(path):
    opened_film(path)
    target = Path(path).with_name(f"{Path(path).stem}_lastframe.jpg")
    make_last_frame(path, target)
    return {"path": str(target)}


def make_last_frame(path, target, options=()):
    try:
        make_frame(["-sseof", "-3", "-i", path, *options], target)
    except MediaError:
        # The sound may go on for longer than the pictures.
        make_frame(["-i", path, *options], target)


def make_frame(arguments, target):
    """Each frame that ffmpeg reads replaces the one before; the target appears when it is whole."""
    part = make("frame", [*arguments, "-an", "-update", "1", "-q:v", "2"], new_file(target.parent, f"_{target.name}"))
    os.replace(part, target)
