"""Stands for the voice-cloning engine: notes beside the recording what it is told, and speaks tones."""
from pathlib import Path

print("loading {weights}")


class AutoModel:
    sample_rate = 24000

    def __init__(self, model_dir):
        import cosyvoice.dataset.processor
        import cosyvoice.flow.flow_matching

    def inference_zero_shot(self, text, prompt, reference, stream, speed):
        Path(reference).with_name("told.txt").write_text(prompt, encoding="utf-8")
        yield {"tts_speech": len(text) / 20 / speed}
        yield {"tts_speech": len(text) / 20 / speed}

    inference_instruct2 = inference_zero_shot
