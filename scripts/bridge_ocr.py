"""Reads the text of pictures with the RapidOCR engine."""
from functools import cache
from pathlib import Path

NOT_INSTALLED = "OCR 引擎未安装，请在环境面板安装 RapidOCR"


def rapid_ocr(args):
    try:
        recognise = engine()
    except ImportError:
        return {"error": NOT_INSTALLED}
    # The bytes, not the path: the engine can't open every path that Windows allows.
    found, _times = recognise(Path(args["imagePath"]).read_bytes())
    words = [word_of(*entry) for entry in found or []]
    confidence = sum(word["confidence"] for word in words) / len(words) if words else 0
    return {"text": "\n".join(word["text"] for word in words), "words": words, "confidence": confidence}


@cache
def engine():
    """Loading takes seconds, so it happens once."""
    from rapidocr_onnxruntime import RapidOCR

    return RapidOCR()


def word_of(corners, text, confidence):
    """The upright box around the four corners that the engine gives."""
    across = [float(x) for x, _y in corners]
    down = [float(y) for _x, y in corners]
    left, top = min(across), min(down)
    return {
        "text": text,
        "x": left,
        "y": top,
        "w": max(across) - left,
        "h": max(down) - top,
        "confidence": float(confidence),
    }
