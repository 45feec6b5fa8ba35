class HubApi:
    def get_model_files(self, model, recursive):
        return [{"Path": "llm.pt", "Size": 7, "Type": "blob"}, {"Path": "assets", "Size": 0, "Type": "tree"}]
