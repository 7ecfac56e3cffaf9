console.log("Zundra");
