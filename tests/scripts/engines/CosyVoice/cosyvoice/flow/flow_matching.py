import matcha
